/*
 * Runs links, message records and pixels through the real parsers and view builders, with no
 * mocks. The tables hold one case a row, and most of them mark a border between two readings, such
 * as a file's name and a host.
 */
import { expect, test } from "vitest";
import { WEB_ORIGIN } from "../../../build-settings/public-addresses.ts";
import { canRunAsScript } from "../../../url/link-checks.ts";
import { dominantIconColor } from "./dominant-color.ts";
import { linkChipViewFor } from "./link-chip-view.ts";
import { distinctLinkIcons, messageLinkViews } from "./message-links.ts";

/**
 * The web form of a deep link; other rows use the app's own scheme.
 */
const ref = (path: string) => `${WEB_ORIGIN}/ref/${path}`;

// Each row has a link, its text, and the part of the view that matters.
test.each([
  [
    "www.example.com",
    "",
    { href: "https://www.example.com", isChip: false, iconDescriptor: { hostname: "example.com" } },
  ],
  [ref("message/m"), "", { label: "In reply to", subtitle: undefined }],
  [ref("message/m"), "Hi", { label: "In reply to", subtitle: "Hi" }],
  [
    "tovane://thread/t",
    "",
    { kind: "external", isChip: true, label: "Thread", subtitle: "Thread" },
  ],
  [ref("store/x"), "Shop", { kind: "store", label: "Shop", isInternal: true }],
  [ref("file/c/a.png"), "a", { kind: "file", hoverKey: ref("file/c/a.png") }],
  [ref("file/c/a.txt"), "a", { kind: "file", hoverKey: null, accent: null }],
  [
    "tovane://file/c/docs/a.csv",
    "a",
    { isInternal: true, iconDescriptor: { kind: "drive", descriptor: { iconName: "table" } } },
  ],
  [ref("file/c/docs?kind=mount"), "docs", { kind: "folder", accent: "100, 210, 255" }],
  ["docs/plan.md#L3", "", { kind: "file", isInternal: true, href: "docs/plan.md#L3" }],
  ["plan.md", "", { iconDescriptor: { kind: "drive", descriptor: { iconName: "markdown" } } }],
  ["main.ts:12:3", "", { kind: "file", href: "main.ts:12:3" }],
  ["fit.ipynb", "", { kind: "file", href: "fit.ipynb" }],
  ["film.de.ass", "", { kind: "file", href: "film.de.ass" }],
  ["de.po", "", { kind: "file", href: "de.po" }],
  ["example.com", "", { kind: "external", href: "https://example.com" }],
  ["example.co.uk", "", { kind: "external", href: "https://example.co.uk" }],
  ["nas.local:5000", "", { kind: "external", href: "http://nas.local:5000" }],
  ["shop.localhost:3000", "", { kind: "external", href: "http://shop.localhost:3000" }],
  ["mastodon.social", "", { kind: "external", href: "https://mastodon.social" }],
  ["paper.tex:12", "", { kind: "file", href: "paper.tex:12" }],
  ["aclocal.m4:12", "", { kind: "file", href: "aclocal.m4:12" }],
  ["localhost:3000", "", { kind: "external", href: "http://localhost:3000" }],
  ["127.0.0.1:8080/a", "", { kind: "external", href: "http://127.0.0.1:8080/a" }],
  ["example.com/plan.md", "", { kind: "external", href: "https://example.com/plan.md" }],
  [ref("tab/browser/1?url=https://a.example"), "A", { showTabMarker: true, subtitle: "Tab" }],
])("knows what %s is", (url, label, view) => {
  expect(linkChipViewFor(url, label)).toMatchObject(view);
});

// The first two records share a key, as case and the closing slash don't count, so the title
// "Again" is dropped. The record without an address yields no view.
test("lists each page of a message once, and each icon once", () => {
  const views = messageLinkViews([
    { url: "https://www.Example.com/a/", favicon: "https://example.com/i.png" },
    { url: "https://www.example.com/a", title: "Again" },
    { title: "No address" },
    { url: "https://example.com/b", title: "B", citedText: "b" },
  ]);
  expect(views).toMatchObject([
    { label: "example.com", iconDescriptor: { url: "https://example.com/i.png" } },
    { label: "B", citedText: "b" },
  ]);
  // Both icons go by the hostname "example.com", so the second view falls out although it has no
  // favicon address.
  expect(distinctLinkIcons(views)).toEqual([views[0]]);
});

// Browsers ignore case, leading control characters and tabs within a scheme, so these must not
// hide one. In a path, "javascript:" means nothing.
test.each([
  [" JaVa\tScript:alert(1)", true],
  ["\u0001vbscript:x", true],
  ["data:text/html,x", true],
  ["https://example.com/javascript:", false],
])("tells whether %j could run", (url, canRun) => {
  expect(canRunAsScript(url)).toBe(canRun);
});

const red = [255, 0, 0, 255];
const blue = [0, 0, 255, 255];

// Grey has no saturation, and an alpha of 23 is just below the limit of 24. On a tie the lower hue
// wins, whatever the order of pixels. Both blues fall into one bucket and outweigh red, and their
// mean red is (0 + 20) / 2 = 10.
test.each([
  ["grey and clear pixels", [128, 128, 128, 255, 255, 0, 0, 23], null],
  ["equal hues", [...blue, ...red], "255, 0, 0"],
  ["the larger hue", [...red, ...blue, 20, 0, 255, 255], "10, 0, 255"],
])("finds the colour of %s", (_, pixels, color) => {
  expect(dominantIconColor(pixels)).toBe(color);
});
