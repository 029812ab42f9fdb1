/*
 * Checks where the bridge enters a document, that it matches two-byte text, and that its own
 * markup closes once.
 */
import { expect, test } from "vitest";
import { FILE_HOST_BRIDGE, injectFileHostBridge } from "./file-host-bridge.ts";

// Lowercased, "İ" becomes two characters, so a position found in a lowercased copy would be off.
test.each([
  ["<BODY>a</BODY> $& </BODY>\n", "<BODY>a</BODY> $& ", "</BODY>\n"],
  ["<p>İ", "<p>İ", ""],
  [
    "<head></head><frameset><noframes><body></body></noframes></frameset>",
    "<head>",
    "</head><frameset><noframes><body></body></noframes></frameset>",
  ],
])("puts the bridge of %j where it runs", (html, before, after) => {
  expect(injectFileHostBridge(html)).toBe(before + FILE_HOST_BRIDGE + after);
});

test("a document in UTF-16 gets the bridge in the same", () => {
  const report = "\uFEFF<html>ü</html>";
  // As latin1 each byte is one character, so "<" comes before "\0", which marks wide text.
  const sent = injectFileHostBridge(Buffer.from(report, "utf16le").toString("latin1"));
  expect(Buffer.from(sent, "latin1").toString("utf16le")).toBe(report + FILE_HOST_BRIDGE);
});

test("the markup of the bridge ends where it should", () => {
  expect(FILE_HOST_BRIDGE.match(/<\/(script|style)/gi)).toEqual(["</style", "</script"]);
});
