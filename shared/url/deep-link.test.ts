import { expect, test } from "vitest";
import { SERVICE_APP_DOMAIN, WEB_ORIGIN } from "../build-settings/public-addresses.ts";
import { deepLinkPath } from "./build-deep-link.ts";
import { fileLineReference, isTovaneOpenUrl, parseLinkTarget } from "./deep-link.ts";

const appId = "0b9f6a52-1c3d-4e5f-8a7b-9c0d1e2f3a4b";
const preview = `https://my-app-${appId}.tunnel-dev.${SERVICE_APP_DOMAIN}/ref/thread/t`;

test.each([
  [deepLinkPath.app("a", { view: "build" }), { type: "app", appId: "a", view: "build" }],
  [deepLinkPath.app("a", { view: "manage" }), { type: "app", appId: "a" }],
  [deepLinkPath.store(), { type: "store" }],
  [deepLinkPath.thread("a/b"), { type: "thread", threadId: "a/b" }],
  [deepLinkPath.secretCollection("c"), { type: "secret-collection", collectionId: "c" }],
  [deepLinkPath.settings("profile"), { type: "settings", section: "profile" }],
  [deepLinkPath.newThread({ prompt: "a & b" }), { type: "new", prompt: "a & b" }],
  [
    deepLinkPath.tab("file", "t", { containerId: "c", computerId: "m" }),
    { type: "tab", tabType: "file", tabId: "t", containerId: "c", computerId: "m" },
  ],
  [
    `${deepLinkPath.desktop("m", { space: "s", sessionId: "x" })}&focus=terminal`,
    {
      type: "desktop",
      computerId: "m",
      spaceId: "s",
      sessionId: "x",
      focusTarget: { type: "terminal-session", sessionId: "x" },
    },
  ],
  [
    "/ref/desktop/m?focus=browserTab&focusTabType=a&focusTabId=b",
    { type: "desktop", computerId: "m" },
  ],
  ["/ref/connect/k", { type: "connect", token: "k" }],
])("%s is the same route in every spelling", (path, route) => {
  const short = path.replace("/ref/", "");
  const host = new URL(WEB_ORIGIN).host;
  const links = [WEB_ORIGIN + path, host + path, `tovane:/${path}`, `tovane-dev://${short}`];
  for (const link of [...links, `tovane:${short}`]) {
    expect(parseLinkTarget(link), link).toEqual({ type: "deep-link", route });
  }
});

test("a file's link names its place, its kind and its lines", () => {
  const url = WEB_ORIGIN + deepLinkPath.file("c", "my docs/Read.MD", { line: 10, endLine: 20 });
  expect(parseLinkTarget(url)).toEqual({
    type: "drive-file",
    containerId: "c",
    path: "my docs/Read.MD",
    extension: "md",
    previewType: "markdown",
    line: 10,
    endLine: 20,
    url,
  });
});

test.each([
  ["photo.BMP", "image"],
  ["song.opus", "audio"],
  ["page.htm", "html"],
  ["notes.txt", "download"],
  ["a.constructor", "download"],
])("the card of %s is one for its kind", (path, previewType) => {
  expect(parseLinkTarget(`tovane://file/c/${path}`)).toMatchObject({ previewType });
});

test.each([
  ["#l10-20", { line: 10, endLine: 20 }],
  ["#L20-L10", { line: 20 }],
  ["?line=3&endLine=4", { line: 3, endLine: 4 }],
  ["?line=0", {}],
  ["#L1x", {}],
])("the lines of %s", (ending, lines) => {
  expect(fileLineReference(`tovane://file/c/a${ending}`)).toEqual(lines);
});

test.each([
  "tovane://thread",
  "tovane://constructor/x",
  "tovane://thread/%E0%A4%A",
  "tovane://file/c/docs/..%2F..%2Fsecret.md",
  "tovane://file/..%2Fx/a.md",
  "tovane:file/c/./a.md",
  "tovane-local://media/a",
  "mailto:a@b.test",
  `${WEB_ORIGIN}/spaces/s/fs/c/a.md`,
  `${WEB_ORIGIN}.evil.test/ref/thread/t`,
  "no address",
])("%s names nothing in the app", (url) => {
  expect(parseLinkTarget(url)).toEqual({ type: "external", url });
  expect(isTovaneOpenUrl(url)).toBe(false);
});

test("an app's preview is no in-app link, whatever its path", () => {
  expect(parseLinkTarget(preview)).toEqual({ type: "app-preview", appId, url: preview });
  expect([preview, "tovane://settings", `${WEB_ORIGIN}/ref/x`].map(isTovaneOpenUrl)).toEqual([
    false,
    true,
    true,
  ]);
});

test.each([
  ["notes.txt", "https://notes.txt"],
  ["localhost:3000", "http://localhost:3000"],
  ["localhost/a", "http://localhost/a"],
  ["127.0.0.1:8080/a?b", "http://127.0.0.1:8080/a?b"],
  ["localhosted.test", "https://localhosted.test"],
  ["tel:112", "tel:112"],
])("%s leads to %s", (text, url) => {
  expect(parseLinkTarget(text)).toEqual({ type: "external", url });
});
