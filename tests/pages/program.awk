# Makes one program of the blocks of a page and writes it to the file `out`.
#
# The ```cpp blocks under one "## " heading are the body of one function, and the functions run in
# order. ```c++ blocks are declarations for the whole page. #include lines move to the top. The
# compiler's messages point into the page.

function place(line) { return "#line " line " \"" FILENAME "\"\n" }

/^```cpp$/ {
  if (!begun) {
    begun = 1
    bodies = bodies "static void section" ++sections "() {\n"
    calls = calls "  section" sections "();\n"
  }
  bodies = bodies place(NR + 1)
  code = 1
  next
}
/^```c\+\+$/ { declarations = declarations place(NR + 1); declares = 1; next }
/^```/ { code = declares = 0 }
(code || declares) && /^#include/ { includes = includes place(NR) $0 "\n"; $0 = "" }
code { bodies = bodies $0 "\n" }
declares { declarations = declarations $0 "\n" }
!code && /^## / && begun { bodies = bodies "}\n"; begun = 0 }

END { printf "%s%s%s%sint main() {\n%s}\n", includes, declarations, bodies, begun ? "}\n" : "", calls > out }
