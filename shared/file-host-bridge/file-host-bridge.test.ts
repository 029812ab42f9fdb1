import { expect, test } from "vitest";
import { FILE_HOST_BRIDGE, injectFileHostBridge } from "./file-host-bridge.ts";

test.each([
  ["<BODY>a</BODY> $& </BODY>\n", "<BODY>a</BODY> $& ", "</BODY>\n"],
  ["<p>İ", "<p>İ", ""],
])("puts the bridge where the body of %j ends", (html, before, after) => {
  expect(injectFileHostBridge(html)).toBe(before + FILE_HOST_BRIDGE + after);
});

test("the markup of the bridge ends where it should", () => {
  expect(FILE_HOST_BRIDGE.match(/<\/(script|style)/gi)).toEqual(["</style", "</script"]);
});
