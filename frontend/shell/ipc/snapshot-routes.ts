/*
 * Takes pictures of tabs and of a window's own page and returns them as data URLs with their size
 * and time. Tabs are looked up by id across all windows, then pictured through one shared step
 * that sets a time limit and turns an empty image into null. The snapshot channels answer null for
 * whatever goes wrong, while the debug channels say what it was.
 */
import type { Image, Rect, View, WebContents, Window } from "#platform/desktop/contract.ts";
import { scriptFor } from "#shared/browser/page/script-for.ts";
import { coverSecrets } from "#shared/browser/page/secrets.ts";
import { recordOf } from "#shared/json.ts";
import { toError } from "#shared/to-error.ts";
import type {
  ManagedViewEntry,
  TabSnapshotImage,
  WindowPicture,
} from "#shared/types/tab-signals.ts";
import { isOwnPage } from "../browser/own-pages.ts";
import type { Shell } from "../shell.ts";

/** A page that hangs never answers. */
const CAPTURE_ATTEMPT_TIMEOUT_MS = 10_000;

/** Leaves out the strip of tabs. */
const topBandHeight = 44;

interface ManagedView {
  kind: ManagedViewEntry["kind"];
  tabId: string;
  view: View;
}

interface TabPictureRequest {
  tabId: string;
  coversSecrets?: boolean;
}

/** Pictures of views, wherever these lie, and of a window's own page. */
export function registerSnapshotRoutes(shell: Shell) {
  const { calls } = shell;
  // Without a kind the first match wins, and within a window browser tabs come before those of
  // apps.
  const find = (tabId: unknown, kind?: ManagedView["kind"]) =>
    managedViews(shell).find((each) => each.tabId === tabId && (!kind || each.kind === kind));
  const registerTabs = (channel: string, kind: ManagedView["kind"]) =>
    calls.handle<TabPictureRequest>(channel, async (_, request) => {
      const found = find(request?.tabId, kind);
      const picture = found && captureView(shell, found.view, request?.coversSecrets);
      return picture?.catch(() => null) ?? null;
    });

  registerTabs("snapshot:captureBrowserTab", "browser");
  registerTabs("snapshot:captureAppTab", "app");
  calls.registerWindowIpc<Partial<Rect> | null>("snapshot:captureShell", ({ window }, _, rect) =>
    captureClient(shell, window, rect).catch(() => null),
  );

  calls.handle("debug:listViews", () => managedViews(shell).map(describeManagedView));
  calls.handle("debug:captureView", async (_, request) => {
    // The debug channel takes a bare id as well as an object with a tabId.
    const tabId = typeof request === "string" ? request : recordOf(request).tabId;
    if (!tabId) return { error: "tabId required" };
    const found = find(tabId);
    if (!found) return { error: `no view for tabId ${tabId}; "debug:listViews" names all` };
    const place = `tabId ${tabId} (kind=${found.kind})`;
    try {
      const picture = await captureView(shell, found.view);
      return picture ?? { error: `capture returned empty for ${place}` };
    } catch (error) {
      return { error: `capture failed for ${place}: ${toError(error).message}` };
    }
  });
}

function managedViews({ registry }: Shell): ManagedView[] {
  const listed = (kind: ManagedView["kind"], views: ReadonlyMap<string, View>) =>
    Array.from(views, ([tabId, view]) => ({ kind, tabId, view }));
  return registry
    .getAll()
    .flatMap(({ browserTabs, appTabs }) => [
      ...listed("browser", browserTabs.views),
      ...listed("app", appTabs.views),
    ])
    .filter(({ view }) => !view.page.isDestroyed());
}

function describeManagedView({ kind, tabId, view }: ManagedView): ManagedViewEntry {
  const { width, height } = view.getBounds();
  return { kind, tabId, url: view.page.getURL(), width, height };
}

async function captureView(
  shell: Shell,
  view: View,
  coversSecrets = false,
): Promise<TabSnapshotImage | null> {
  const { page } = view;
  // It would stand for the page whose address the tab has.
  if (page.isLeftToOpener()) return null;
  const picture = await capture(shell, view.getBounds(), async () => {
    if (!coversSecrets) return page.capturePage();
    // The order matters: secrets are covered before the picture and uncovered once it has
    // succeeded or failed. If covering fails, no picture is taken; if uncovering fails, the
    // picture is still returned.
    await coverIn(page, true);
    return page.capturePage().finally(() => coverIn(page, false).catch(() => {}));
  });
  // The agent could read there by which code to sign in as the user.
  return coversSecrets && isOwnPage(shell, page.getURL()) ? null : picture;
}

async function coverIn(page: WebContents, isCovered: boolean) {
  const script = scriptFor(coverSecrets, isCovered);
  const frames = await page.frames();
  // One frame that fails rejects the whole call, so a picture isn't taken when a frame couldn't be
  // covered.
  await Promise.all(frames.map((frame) => frame.executeJavaScript(script)));
}

async function captureClient(
  shell: Shell,
  window: Window,
  rect: Partial<Rect> | null | undefined,
): Promise<WindowPicture | null> {
  const crop = cropOf(window, rect);
  const whole = window.getContentBounds();
  // The whole page is pictured and the crop is not applied to the image. The crop gives only the
  // reported size and the area, as fractions of the window: in one 800 high, the default top of 44
  // becomes 0.055.
  const image = await capture(shell, crop, () => window.page.capturePage());
  const area = {
    x: crop.x / whole.width,
    y: crop.y / whole.height,
    width: crop.width / whole.width,
    height: crop.height / whole.height,
  };
  return image && { ...image, area };
}

async function capture(
  { clock }: Shell,
  { width, height }: Rect,
  takePicture: () => Promise<Image>,
): Promise<TabSnapshotImage | null> {
  let cancel = () => {};
  const timeout = new Promise<never>((_, reject) => {
    cancel = clock.after(CAPTURE_ATTEMPT_TIMEOUT_MS, () => reject(new Error("capture timeout")));
  });
  // Whichever settles first decides, and the timer is cancelled either way. A picture that comes
  // after the timeout is ignored.
  const image = await Promise.race([takePicture(), timeout]).finally(cancel);
  if (image.isEmpty()) return null;
  // The size is that of the bounds passed in, not one measured from the image.
  return { dataUrl: image.toDataURL(), width, height, capturedAt: clock.now };
}

/** What is asked for, as far as the window shows it. */
function cropOf(window: Window, rect: Partial<Rect> | null | undefined): Rect {
  const content = window.getContentBounds();
  const { x, y, width, height } = rect ?? {};
  // A single missing or non-finite number discards the whole request in favour of everything below
  // the top band.
  const asked = [x, y, width, height].every(Number.isFinite)
    ? (rect as Rect)
    : { x: 0, y: topBandHeight, width: content.width, height: content.height };
  const left = Math.max(0, Math.floor(asked.x));
  const top = Math.max(0, Math.floor(asked.y));
  // A length is cut to the room that is left but never falls below 1. In a window 1280 wide, x
  // 1180 with width 400 leaves 100; an x beyond the edge still gives 1.
  const limit = (length: number, room: number) =>
    Math.max(1, Math.min(Math.floor(length), Math.max(1, room)));
  return {
    x: left,
    y: top,
    width: limit(asked.width, content.width - left),
    height: limit(asked.height, content.height - top),
  };
}
