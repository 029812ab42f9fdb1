import type {
  ContextMenuDetails,
  MenuItem,
  Point,
  WebContents,
  Window,
} from "#platform/desktop/contract.ts";
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";
import type { MenuLabel } from "./menu-labels.ts";

const separator: MenuItem = { type: "separator" };

const editRoles = [
  ["undo", "redo"],
  ["cut", "copy", "paste", "pasteAndMatchStyle", "selectAll"],
] as const;

/** Offers what users expect of a right click, wherever a page of the program has no menu of its own. */
export function offerPageMenu(
  shell: Shell,
  window: Window,
  page: WebContents,
  /** Where the page lies in the window. */
  corner: () => Point = () => ({ x: 0, y: 0 }),
) {
  page.on("context-menu", async (details) => {
    const groups = await groupsFor(shell, page, details);
    if (groups.length === 0 || window.isDestroyed() || page.isDestroyed()) return;
    const items = groups.flatMap((group) => [separator, ...group]).slice(1);
    const { x, y } = corner();
    shell.host.menus.popup({
      items,
      window,
      x: Math.round(x + details.x),
      y: Math.round(y + details.y),
      isByKey: details.isByKey,
    });
  });
}

async function groupsFor(
  { host, menuLabels }: Shell,
  page: WebContents,
  details: ContextMenuDetails,
): Promise<MenuItem[][]> {
  const { linkURL, mediaType, srcURL, isEditable, selectionText } = details;
  const entry = (name: MenuLabel, click: () => void): MenuItem => ({
    label: menuLabels.of(name),
    click,
  });
  /** It may fail, and the user has nothing to see it by. */
  const attempting = (name: MenuLabel, run: () => Promise<void>) =>
    entry(name, () => {
      const title = menuLabels.of(name);
      run().catch((error) => host.system.notify({ title, body: toError(error).message }));
    });
  const edit = (role: MenuLabel): MenuItem => ({ role, label: menuLabels.of(role) });

  const groups: MenuItem[][] = [];
  if (linkURL) {
    const [, recipient] = /^mailto:([^?]*)/i.exec(linkURL) ?? [];
    const name = recipient ? "copyEmailAddress" : "copyLinkAddress";
    groups.push([entry(name, () => host.system.writeClipboard(recipient || linkURL))]);
  }
  if (mediaType === "image" && srcURL) {
    const { x, y } = details;
    const address = (await sourceOfImageAt(page, x, y)) || srcURL;
    // Nobody else could open one that only this page knows.
    const hasAddress = !address.startsWith("blob:");
    groups.push([
      attempting("copyImage", () => page.copyImageAt(x, y)),
      ...(hasAddress ? [entry("copyImageAddress", () => host.system.writeClipboard(address))] : []),
      attempting("saveImageAs", () => page.downloadURL(address)),
    ]);
  }
  if (isEditable) groups.push(...editRoles.map((roles) => roles.map(edit)));
  else if (selectionText) groups.push([edit("copy"), edit("selectAll")]);
  return groups;
}

/** The page shows some pictures from its memory, and names where they come from. */
async function sourceOfImageAt(page: WebContents, x: number, y: number): Promise<string> {
  const point = `${Math.round(x)}, ${Math.round(y)}`;
  const code = `document.elementsFromPoint(${point})
    .find((element) => element.matches("img[data-image-source-url]"))?.dataset.imageSourceUrl`;
  const found = await page.executeJavaScript(code).catch(() => "");
  return typeof found === "string" ? found : "";
}
