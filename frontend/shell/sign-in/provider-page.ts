import type { DesktopHost, Window } from "#platform/desktop/contract.ts";
import { toError } from "#shared/to-error.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";

const SIGN_IN_WINDOW_WIDTH = 440;
const SIGN_IN_WINDOW_HEIGHT = 640;

/** Whoever has signed in at a provider need not do so again the next time. */
const SIGN_IN_PARTITION = "persist:desktop-sign-in";

/**
 * Shows a provider's page, until the signal closes it. Answers only when it was left without an answer, or never showed.
 */
export async function openDesktopSignInStart(
  host: DesktopHost,
  url: string,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  const isOwnBrowser = await isTovaneDefaultWebHandler(host.app);
  if (signal.aborted) return { ok: false, cancelled: true };
  // The system would hand the page back to this program, which opens no tabs before somebody is signed in.
  if (isOwnBrowser) return openDesktopSignInWindow(host, url, signal);
  try {
    await host.system.openExternal(url);
  } catch (error) {
    return { ok: false, error: toError(error).message };
  }
  // Nobody tells when a tab of another browser is closed.
  return new Promise(() => {});
}

async function openDesktopSignInWindow(
  host: DesktopHost,
  url: string,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  const windows = new Set<Window>();
  const open = (address: string) => {
    const window = host.windows.create({
      width: SIGN_IN_WINDOW_WIDTH,
      height: SIGN_IN_WINDOW_HEIGHT,
      minWidth: 360,
      minHeight: 480,
      show: true,
      title: "Sign in",
      frame: true,
      autoHideMenuBar: true,
      page: { role: "sign-in", partition: SIGN_IN_PARTITION },
    });
    windows.add(window);
    window.on("closed", () => windows.delete(window));
    window.page.setWindowOpenHandler((request) => {
      open(request.url);
      return "deny";
    });
    // The user sees that it has failed, and closes the window.
    window.page.loadURL(address).catch(() => {});
    window.focus();
    return window;
  };

  const first = open(url);
  signal.addEventListener("abort", () => {
    for (const window of windows) window.close();
  });
  await new Promise<void>((resolve) => first.on("closed", resolve));
  return { ok: false, cancelled: true };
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
