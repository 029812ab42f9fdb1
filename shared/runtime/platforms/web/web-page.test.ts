// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { fakeFactories, noSyncEngine } from "../../testing.ts";
import { applyDocumentTitle, readPublicSeo } from "./public-metadata.ts";
import { WebAppRuntime } from "./web-app-runtime.ts";
import { WebRuntimeUtils } from "./web-runtime-utils.ts";

beforeEach(() => {
  document.head.innerHTML = `
    <title>Public</title>
    <meta name="description" content=" What it is ">
    <meta property="og:image" content="">
    <link rel="canonical" href="https://tovane.example/">`;
});

const modules = {
  loadSyncEngine: noSyncEngine,
  importAnalyticsSdk: () => import("#platform/analytics/sdk.ts"),
};

test("shows the window's title to a user and the public one to everybody else", () => {
  const publicSeo = readPublicSeo(document);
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
  expect(apply(true, null)).toBe("Public");
  expect(apply(false, "Notes | Tovane")).toBe("Public");
});

test("tells the window's title, the sign-in and the link that opened the page", async () => {
  const session = observable({ isLoading: true, isLoggedInAsUser: false, canAccessApp: false });
  const windows = observable({ appWindowTitle: null as string | null });
  const captureLaunchUrl = vi.fn();
  sessionStorage.setItem("tovane:launch-url", "https://app.tovane.example/ref/x");
  const cookies = vi.spyOn(document, "cookie", "set");
  const fakes = fakeFactories({ session, windows, urlIntake: { captureLaunchUrl } });
  const runtime = new WebAppRuntime(modules, fakes);

  await runtime.init();
  expect(cookies).not.toHaveBeenCalled();
  expect(captureLaunchUrl).toHaveBeenCalledWith("https://app.tovane.example/ref/x");

  const signIn = { isLoading: false, isLoggedInAsUser: true, canAccessApp: true };
  runInAction(() => Object.assign(session, signIn));
  runInAction(() => Object.assign(windows, { appWindowTitle: "Notes | Tovane" }));
  expect(cookies.mock.lastCall?.[0]).toBe(
    "tovane_local_signed_in=1; Path=/; Max-Age=31536000; SameSite=Lax",
  );
  expect(document.title).toBe("Notes | Tovane");
  expect(sessionStorage.getItem("tovane:launch-url")).toBeNull();

  runInAction(() => Object.assign(session, { isLoggedInAsUser: false }));
  expect(cookies.mock.lastCall?.[0]).toContain("Max-Age=0");
  expect(document.title).toBe("Public");
  runtime.close();
});

test("opens only what a browser can", () => {
  const runtime = new WebAppRuntime(modules);
  expect(
    ["thread", "browser", "browser-history", "terminal", "desktop"].map((type) =>
      runtime.canOpenTab(type),
    ),
  ).toEqual([true, false, false, false, false]);
  const opened = { opener: window } as Window;
  const open = vi.spyOn(window, "open").mockReturnValueOnce(opened).mockReturnValue(null);
  const utils = new WebRuntimeUtils();
  expect([utils.openUrl("http://a.example"), opened.opener]).toEqual([true, null]);
  expect(utils.openUrl("b.example")).toBe(false);
  expect(open.mock.calls.map(([url]) => url)).toEqual(["http://a.example", "https://b.example"]);
});

test("asks for the user's place once, and afterwards reads it only where it may", async () => {
  const place = vi.fn((tell) => tell({ coords: {}, timestamp: 1 }));
  const permission = { state: "prompt" };
  vi.stubGlobal("navigator", {
    geolocation: { getCurrentPosition: place },
    permissions: { query: async () => permission },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const runtime = new WebAppRuntime(modules);
  const isTold = async () => (await runtime.fetchDeviceLocation()) !== null;
  expect([await isTold(), await isTold()]).toEqual([true, false]);
  permission.state = "granted";
  expect([await isTold(), place.mock.calls.length]).toEqual([true, 2]);
});
