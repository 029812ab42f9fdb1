import type {
  ContextMenuDetails,
  MenuItem,
  Point,
  WebContents,
} from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";
import { joinGroups, MenuEntries } from "./menu-entries.ts";

/** Offers what users expect of a right click, wherever a page of the program has no menu of its own. */
export function offerPageMenu(
  shell: Shell,
  page: WebContents,
  /** Where the page lies in the window. */
  corner: () => Point = () => ({ x: 0, y: 0 }),
) {
  page.on("context-menu", async (details) => {
    const items = joinGroups(await groupsFor(shell, page, details));
    const window = shell.host.windows.of(page);
    if (items.length === 0 || !window || page.isDestroyed()) return;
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
  const entries = new MenuEntries(menuLabels, host.system);
  const groups: MenuItem[][] = [];
  if (linkURL) groups.push([entries.copyingLink(linkURL)]);
  if (mediaType === "image" && srcURL) {
    const { x, y } = details;
    const address = (await sourceOfImageAt(page, x, y)) || srcURL;
    // Nobody else could open one that only this page knows.
    const hasAddress = !address.startsWith("blob:");
    groups.push([
      entries.attempting("copyImage", () => page.copyImageAt(x, y)),
      ...(hasAddress ? [entries.copying("copyImageAddress", address)] : []),
      entries.attempting("saveImageAs", () => page.downloadURL(address)),
    ]);
  }
  if (isEditable) groups.push(...entries.editGroups);
  else if (selectionText) groups.push([entries.edit("copy"), entries.edit("selectAll")]);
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
