# Writes a page's C++ samples to the file `out`, with the lines numbered as on the page.
BEGIN { printf "" > out }
/^```/ { code = $0 == "```cpp"; if (code) print "#line " NR + 1 " \"" page "\"" > out; next }
code { print > out }
