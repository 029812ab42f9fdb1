// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { applyDocumentTitle, readPublicSeo } from "./public-metadata.ts";
import { WebAppRuntime } from "./web-app-runtime.ts";
import { WebRuntimeUtils } from "./web-runtime-utils.ts";

// Each test gets a fresh head, since `applyDocumentTitle` changes the title of the shared
// document.
beforeEach(() => {
  document.head.innerHTML = `
    <title>Public</title>
    <meta name="description" content=" What it is ">
    <meta property="og:image" content="">
    <link rel="canonical" href="https://tovane.example/">`;
});

test("shows the window's title to a user and the public one to everybody else", () => {
  // Has to be read before the first `apply`, while the head still holds the public title.
  const publicSeo = readPublicSeo(document);
  // The description comes back trimmed, and the image tag with empty content is left out.
  expect(publicSeo).toEqual({
    title: "Public",
    metas: [{ key: "name", name: "description", value: "What it is" }],
    canonical: "https://tovane.example/",
    jsonLd: null,
  });
  const apply = (signedIn: boolean, appTitle: string | null) => {
    applyDocumentTitle({ document, signedIn, appTitle, publicSeo });
    return document.title;
  };
  expect(apply(true, "Notes | Tovane")).toBe("Notes | Tovane");
  // A user without a window title gets the public one too.
  expect(apply(true, null)).toBe("Public");
  expect(apply(false, "Notes | Tovane")).toBe("Public");
});

test("opens only what a browser can", () => {
  const runtime = new WebAppRuntime();
  expect(
    ["thread", "browser", "terminal", "desktop"].map((type) => runtime.canOpenTab(type)),
  ).toEqual([true, false, false, false]);
  // The mock keeps a real window from opening and records the addresses.
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const utils = new WebRuntimeUtils();
  utils.openUrl("http://a.example");
  utils.openUrl("b.example");
  expect(open.mock.calls.map(([url]) => url)).toEqual(["http://a.example", "https://b.example"]);
});
