/*
 * Checks which typed texts are opened as an address and which give null.
 */
import { beforeAll, expect, test } from "vitest";
import { explicitUrlFor, loadTopLevelDomains } from "./typed-address.ts";

// Without the list no ending is a known domain, and "docs.rs/serde" would give null.
beforeAll(loadTopLevelDomains);

test.each([
  [" Example.COM/a@b?c ", "https://Example.COM/a@b?c"],
  ["HTTP://anything", "HTTP://anything"],
  ["localhost/x", "http://localhost/x"],
  ["192.168.0.1:8080", "http://192.168.0.1:8080"],
  ["site.xn--p1ai", "https://site.xn--p1ai"],
  ["Президент.РФ", "https://Президент.РФ"],
  ["2.健康", null],
  ["box:65536", null],
  ["ftp://example.com", null],
  ["tovane://ref/new", null],
  ["see example.com", null],
  ["https://example.com what is this?", null],
  ["notes.txt", null],
  ["README.md", null],
  ["deploy.prod.sh", null],
  ["docs.rs/serde", "https://docs.rs/serde"],
  ["www.docs.rs", "https://www.docs.rs"],
  [".com", null],
  ["12:30", null],
  ["ada@example.com", null],
  ["", null],
])("%j is the address %s", (text, url) => {
  expect(explicitUrlFor(text)).toBe(url);
});
