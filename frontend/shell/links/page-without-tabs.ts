import type { DesktopHost, WebContents, Window } from "#platform/desktop/contract.ts";

const windowWidth = 440;
const windowHeight = 640;

/** Whoever has signed in at a provider need not do so again the next time, until somebody logs out here. */
const SIGN_IN_PARTITION = "persist:desktop-sign-in";
const pageOptions = { role: "sign-in", partition: SIGN_IN_PARTITION };

/**
 * Shows a web page to a user who is not signed in yet, and so has no tabs. Answers its window, or null when another
 * browser shows it. The signal closes all windows that have come of it.
 */
export async function openWithoutTabs(
  host: DesktopHost,
  url: string,
  { title, signal }: { title: string; signal?: AbortSignal },
): Promise<Window | null> {
  const isOwnBrowser = await isTovaneDefaultWebHandler(host.app);
  if (signal?.aborted) return null;
  // The system would hand the page back to this program.
  if (isOwnBrowser) return openWindow(host, url, title, signal);
  await host.system.openExternal(url);
  return null;
}

/** Else the next person at this device would be somebody else there by one press. */
export function clearPagesWithoutTabs({ sessions }: DesktopHost): Promise<void> {
  return sessions.fromPartition(SIGN_IN_PARTITION).clearStorageData();
}

function openWindow(host: DesktopHost, url: string, title: string, signal?: AbortSignal): Window {
  const window = host.windows.create({
    width: windowWidth,
    height: windowHeight,
    minWidth: 360,
    minHeight: 480,
    show: true,
    title,
    frame: true,
    autoHideMenuBar: true,
    page: pageOptions,
  });
  const close = () => window.close();
  signal?.addEventListener("abort", close);
  window.on("closed", () => signal?.removeEventListener("abort", close));
  const followOpened = (page: WebContents) =>
    page.setWindowOpenHandler(({ url, opened }) => {
      if (opened) followOpened(showAbove(host, window, url, opened));
      else openWindow(host, url, title, signal);
      return "keep";
    });
  followOpened(window.page);
  // The user sees that it has failed, and closes the window.
  window.page.loadURL(url).catch(() => {});
  window.focus();
  return window;
}

/** Many sign-ins end in a second window that tells the first. Only within one window of the program can the two talk. */
function showAbove(host: DesktopHost, window: Window, url: string, opened: string): WebContents {
  const view = host.windows.createView(window, { ...pageOptions, opened });
  const { page } = view;
  const fill = () => view.setBounds({ ...window.getContentBounds(), x: 0, y: 0 });
  fill();
  window.content.add(view);
  page.on("destroyed", window.on("resize", fill));
  page.on("wants-to-close", () => page.close());
  if (!page.isFilledByOpener()) page.loadURL(url).catch(() => {});
  page.focus();
  return page;
}

type App = Pick<DesktopHost["app"], "name" | "isDefaultProtocolClient" | "protocolClientName">;

/** The name goes first: on macOS the other question is about the program's own registration, not the user's choice. */
export async function isTovaneDefaultWebHandler(app: App): Promise<boolean> {
  const names = await Promise.all([
    app.protocolClientName("http"),
    app.protocolClientName("https"),
  ]);
  if (names.some(Boolean)) return names.every((name) => handlerNameLooksLikeTovane(name, app.name));
  const schemes = ["http", "https"].map((scheme) => app.isDefaultProtocolClient(scheme));
  return (await Promise.all(schemes)).every(Boolean);
}

function handlerNameLooksLikeTovane(handlerName: string, appName: string): boolean {
  const [handler, own] = [handlerName, appName].map((name) => name.trim().toLowerCase());
  if (!handler || !own) return false;
  return handler.includes(own) || own.includes(handler);
}
