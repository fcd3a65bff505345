#include "Mox/base/String8.h"

#include <algorithm>
#include <new>
#include <ostream>
#include <stdexcept>

namespace Mox {

String8::String8(std::string_view text) : data_(create(text, {})) {}

String8& String8::operator+=(std::string_view more) {
  if (!more.empty()) *this = adopt(create(view(), more));
  return *this;
}

String8::Data* String8::create(std::string_view head, std::string_view tail) {
  std::size_t const length = head.size() + tail.size();
  if (length == 0) return nullptr;
  if (length > 0x7fffffff) throw std::length_error("String8");
  void* const storage = ::operator new(sizeof(Data) + length + 1);
  Data* const data = new (storage) Data(static_cast<std::uint32_t>(length));
  char* text = data->text();
  text = std::copy(head.begin(), head.end(), text);
  text = std::copy(tail.begin(), tail.end(), text);
  *text = 0;
  for (unsigned char byte : std::string_view(data->text(), length)) {
    data->hash = (data->hash ^ byte) * 16777619u;
  }
  return data;
}

void String8::destroy(Data* data) {
  data->~Data();
  ::operator delete(data);
}

std::ostream& operator<<(std::ostream& stream, String8 const& text) {
  return stream << text.view();
}

}  // namespace Mox
