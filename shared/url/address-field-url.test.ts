import { expect, test } from "vitest";
import { addressFieldUrl } from "./address-field-url.ts";
import { displayUrl } from "./display-url.ts";

test.each([
  [" Example.com/a ", "https://Example.com/a"],
  ["http://example.com", "https://example.com"],
  ["http://192.168.1.1/", "http://192.168.1.1/"],
  ["192.168.1.1", "http://192.168.1.1"],
  ["localhost:4680/x", "http://localhost:4680/x"],
  ["localhost", "http://localhost"],
  ["[::1]/a", "http://[::1]/a"],
  ["office:8080", "https://office:8080"],
  ["müller.de", "https://müller.de"],
  ["ada:secret@office/a", "https://ada:secret@office/a"],
])("%s is an address", (typed, url) => expect(addressFieldUrl(typed, "http://a.test")).toBe(url));

test.each(["two words", "node.js tutorial", "weather", "1.5", "ada@example.com", "javascript:a()"])(
  "%s is searched for",
  (typed) => {
    const url = addressFieldUrl(typed, "http://127.0.0.1:1");
    expect(url).toMatch(/\/search\?q=/);
    expect(new URL(url ?? "").searchParams.get("q")).toBe(typed);
  },
);

test("shows an address without what all addresses begin with", () => {
  const url = "https://www.example.com:81/a?b=c#d";
  expect(displayUrl(url)).toBe("example.com:81/a?b=c#d");
  expect(displayUrl(url, { includeSearch: false })).toBe("example.com:81/a#d");
  expect(displayUrl(url, { includePath: false })).toBe("example.com:81");
  expect(displayUrl("http://example.com/")).toBe("example.com");
  expect(displayUrl("typed words")).toBe("typed words");
});
