import { expect, test, vi } from "vitest";
import { argumentsOf, linksSentBy, printedLines, settle, testShell } from "../testing.ts";

async function openWindow(options?: Parameters<typeof testShell>[0]) {
  const { host, shell } = testShell(options);
  host.sessions.default.handleScheme("app", () => new Response(""));
  const shellWindow = shell.openWindow();
  await settle();
  return { host, shell, shellWindow, page: shellWindow.window.page };
}

test.for<[isPackaged: boolean, url: string, goesTo: "page" | "links" | "system" | "nowhere"]>([
  [false, "http://localhost:5173/index.html?boot=1", "page"],
  [false, "http://localhost:51730/", "system"],
  [false, "http://localhost:5173@evil.example/", "system"],
  [false, "file:///etc/passwd", "nowhere"],
  [false, "tovane-local://settings", "links"],
  [false, "tovane-dev://settings", "nowhere"],
  [true, "app://tovane/index.html", "page"],
  [true, "app://other/", "nowhere"],
  [true, "mailto:", "system"],
  [true, "http://localhost:5173/", "system"],
])("packaged: %s, a navigation to %s goes to: %s", async ([isPackaged, url, goesTo]) => {
  const { host, page } = await openWindow({ isPackaged });
  const prevent = vi.fn();
  host.fire(page, "will-navigate", url, prevent);
  expect(prevent).toHaveBeenCalledTimes(goesTo === "page" ? 0 : 1);
  expect(linksSentBy(host)).toEqual(goesTo === "links" ? [url] : []);
  await settle();
  expect(argumentsOf(host, "openExternal")).toEqual(goesTo === "system" ? [[url]] : []);
});

test("a window of a computer fills its display, and is maximized once it shows", async () => {
  const { host, shellWindow } = await openWindow({ variables: { TOVANE_MODE: "computer" } });
  const { window } = shellWindow;
  const { workArea } = host.screen.primaryDisplay();
  expect([window.getBounds(), window.isMaximized()]).toEqual([workArea, false]);
  window.show();
  expect(window.isMaximized()).toBe(true);
});

test("a web address opens in a tab once somebody is signed in, and no page of an extension does for others", async () => {
  const { host, shell, shellWindow, page } = await openWindow();
  const url = "https://a.example/";
  shellWindow._openUrl(url);
  await settle();
  shell.signedInPages.note(page, true);
  shellWindow._openUrl(url);
  shellWindow._openUrl("chrome-extension://a/page.html", page, url);
  expect([argumentsOf(host, "openExternal"), linksSentBy(host)]).toEqual([[[url]], [url]]);
});

test("the client hears which links a page in the program has opened, and which the system", async () => {
  const { host, shell, shellWindow } = await openWindow();
  const link = { url: "tovane-local://new" };
  shellWindow._openUrl(link.url);
  shell.links.routeIncomingUrl(link.url, shellWindow.window);
  const sent = argumentsOf(host, "send").filter(([channel]) => channel === "browser:openFromOS");
  expect(sent.map(([, event]) => event)).toEqual([{ ...link, isByPage: true }, link]);
});

test("any program but those for mail and calls starts only when the user lets the page, or a link of ours", async () => {
  const { host, shellWindow } = await openWindow();
  const { page } = host.windows.createView(shellWindow.window, { role: "browser" });
  await page.loadURL("https://a.example/b");
  const questions: string[] = [];
  let isAgreed = false;
  host.answers.agrees = (question) => {
    questions.push(question);
    return isAgreed;
  };
  for (const url of ["mailto:a@b.example", "tel:+4930", "sftp://b.example/", "meet:1"]) {
    shellWindow._openUrl(url, page);
  }
  for (const frame of ["https://ads.example/", "about:srcdoc"]) {
    shellWindow._openUrl("meet:framed", page, frame);
  }
  await settle();
  isAgreed = true;
  shellWindow._openUrl("meet:2");
  await settle();
  expect(questions).toEqual([
    "a.example wants to open another program:\nsftp://b.example/",
    "a.example wants to open another program:\nmeet:1",
    "ads.example wants to open another program:\nmeet:framed",
    "a.example wants to open another program:\nmeet:framed",
    "This link opens another program:\nmeet:2",
  ]);
  const opened = argumentsOf(host, "openExternal").flat();
  expect(opened).toEqual(["mailto:a@b.example", "tel:+4930", "meet:2"]);
});

test("a web address opens in a window before that, where the system would hand it back", async () => {
  const { host, shell, shellWindow } = await openWindow();
  await shell.defaultBrowser.request();
  shellWindow._openUrl("https://a.example/terms");
  await settle();
  expect(host.windows.all().map(({ page }) => page.getURL())).toContain("https://a.example/terms");
  expect(argumentsOf(host, "openExternal")).toEqual([]);
});

test.each(["https://a.example", "tovane-mount://c1"])(
  "an embedded frame stays on its site, and opens a link only when the user has pressed it (%s)",
  async (site) => {
    const { host, page } = await openWindow();
    const from = { isMainFrame: false, isSameDocument: false, frame: { url: `${site}/` } };
    const prevent = vi.fn();
    for (const url of [`${site}/next`, "https://b.example/"]) {
      for (const isPressed of [false, true]) {
        host.fire(page, "will-frame-navigate", { ...from, url, isPressed }, prevent);
      }
    }
    await settle();
    expect(prevent).toHaveBeenCalledTimes(2);
    expect(argumentsOf(host, "openExternal")).toEqual([["https://b.example/"]]);
  },
);

test("links wait, in order, while the page is dead or an error", async () => {
  printedLines();
  const { host, shell, shellWindow, page } = await openWindow({ isPackaged: true });
  host.sessions.default.handleScheme("app", () => Response.error());
  host.fire(page, "render-process-gone", { reason: "crashed", exitCode: 5 });
  const links = ["tovane-local://one", "mailto:a@b.example", "https://two.example/"];
  shell.links.init(() => shellWindow.window);
  for (const url of links) host.fire(host.app, "open-url", url, () => {});
  host.clock.advance(250);
  await settle();
  await page.loadURL("app://tovane/index.html").catch(() => {});
  expect(linksSentBy(host)).toEqual([]);

  host.sessions.default.handleScheme("app", () => new Response(""));
  host.clock.advance(250);
  await settle();
  expect(linksSentBy(host)).toEqual([links[0], links[2]]);
  expect(shellWindow.window.isFocused()).toBe(true);
});

test("the registry finds a window by its pages until it closes, and gives no id out twice", async () => {
  const { host, shell, shellWindow, page } = await openWindow();
  const { registry } = shell;
  const other = shell.openWindow({ id: shellWindow.id });
  expect(other.id).not.toBe(shellWindow.id);
  const view = host.windows.createView(other.window, { role: "guest" });
  expect(registry.fromWebContents(view.page)).toBeNull();
  other.browserTabs.views.set("tab", view);
  expect(registry.fromWebContents(view.page)).toBe(other);
  expect(registry.fromWebContents(page)).toBe(shellWindow);

  const closeModule = vi.spyOn(shellWindow.appTabs, "close");
  shellWindow.window.close();
  registry.destroy(other.id);
  await settle();
  expect([registry.getAll(), host.windows.all()]).toEqual([[], []]);
  expect(closeModule).toHaveBeenCalledOnce();
});

test("a new window lies beside the last one, and on its display", () => {
  const { host, shell } = testShell();
  const area = host.screen.primaryDisplay().workArea;
  const { window } = shell.openWindow();
  const { x, y } = window.getBounds();
  const second = shell.openWindow().window;
  expect(second.getBounds()).toMatchObject({ x: x + 32, y: y + 32 });

  second.setPosition(area.x + area.width - 1200, y);
  expect(shell.openWindow().window.getBounds()).toMatchObject({ x: area.x, y: y + 32 });
});
