/*
 * Keeps the menu items of each extension, turns them into menu templates and tells the extension
 * when one is chosen. Items lie in one flat map per extension, in the order they were made;
 * `parentId` alone makes the tree, which is built anew for each template. Changes from the
 * extension and checks made by the user both alter that map and are then saved. A choice passes
 * through `choose`, which updates the checks, grants the tab and then sends the event.
 */
import { matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { ContextMenuDetails, MenuItem } from "../../desktop/contract.ts";
import type {
  ChromeTab,
  ExtensionMenuItem,
  ExtensionRuntimeHandle,
  MenuTemplateOptions,
} from "../contract.ts";
import { asSeenBy } from "./as-seen-by.ts";
import type { RunningExtension } from "./running-extension.ts";
import type { TabGrants } from "./tab-grants.ts";

type Clicked = NonNullable<MenuTemplateOptions["clicked"]>;

/** The user may have selected a whole page. */
const longestShownSelection = 40;

/** The items that extensions add to menus. Most make them once, when they are installed, so they are kept. */
export class ContextMenus {
  readonly handle: ExtensionRuntimeHandle["contextMenus"];

  constructor(
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
    private readonly tabOf: (browserTabId: string) => ChromeTab | undefined,
    private readonly grants: TabGrants,
  ) {
    this.handle = {
      template: (extensionId, options) => {
        const extension = this.extensions.get(extensionId);
        return extension ? this.itemsBelow(extension, options) : [];
      },
    };
  }

  async call(extension: RunningExtension, method: string, [first, second]: unknown[]) {
    const { menuItems } = extension;
    switch (method) {
      case "create": {
        // A copy, since its id and check are changed here. Ids become text, so 5 and "5" are
        // duplicates.
        const item = { ...(first as ExtensionMenuItem) };
        item.id = String(item.id ?? crypto.randomUUID());
        if (menuItems.has(item.id)) {
          throw new Error(`Cannot create item with duplicate id ${item.id}`);
        }
        // Stored before its group is looked up, because `radioGroup` finds the item's place among
        // the stored ones. Of radios A and B made without a check, A is chosen as the first; a
        // later C with a check takes it over.
        menuItems.set(item.id, item);
        // One of each group is chosen.
        const isFirst = !radioGroup(menuItems, item).some(({ checked }) => checked);
        if (item.type === "radio" && (item.checked || isFirst)) chooseRadio(menuItems, item);
        break;
      }
      case "update": {
        const id = String(first);
        const item = menuItems.get(id);
        if (!item) throw new Error(`Cannot find menu item with id ${id}`);
        // The id comes last, so a change can't rename the item. Setting an existing key keeps its
        // place in the map, and so in the menu and its radio group.
        const changed = { ...item, ...(second as ExtensionMenuItem), id };
        menuItems.set(id, changed);
        if (changed.type === "radio" && changed.checked) chooseRadio(menuItems, changed);
        break;
      }
      case "remove":
        this.remove(menuItems, String(first));
        break;
      case "removeAll":
        menuItems.clear();
        break;
      default:
        throw new Error(`chrome.contextMenus.${method} is not available`);
    }
    // Reached after each change that didn't throw, so a refused one isn't saved.
    await extension.saveMenuItems();
  }

  private remove(items: Map<string, ExtensionMenuItem>, id: string) {
    items.delete(id);
    // Walks a copy, as the calls for items below delete from the map meanwhile. An item that is
    // already gone is deleted again without effect.
    for (const item of [...items.values()]) {
      if (item.parentId !== undefined && String(item.parentId) === id) this.remove(items, item.id);
    }
  }

  private itemsBelow(extension: RunningExtension, options: MenuTemplateOptions, parentId?: string) {
    const { filterItem, clicked } = options;
    return [...extension.menuItems.values()].flatMap((item): MenuItem[] => {
      // Without `parentId` this takes the items at the top. Ids are text while a parent may be
      // given as a number, hence the conversion.
      const isHere = (item.parentId === undefined ? undefined : String(item.parentId)) === parentId;
      const fits = isHere && item.visible !== false && filterItem(item);
      // Leaving an item out leaves out all below it too, since they are gathered further down.
      // Without details of a click, contexts and patterns aren't asked.
      if (!fits || (clicked?.details && !isFor(item, clicked.details))) return [];
      if (item.type === "separator") return [{ type: "separator" }];
      const items = this.itemsBelow(extension, options, item.id);
      const isCheckbox = item.type === "checkbox" || item.type === "radio";
      // An item with anything shown below it becomes a submenu and has no click of its own. The
      // title is filled through a function, so that a "$&" in the selected text stays as it is.
      return [
        {
          type: items.length ? "submenu" : isCheckbox ? "checkbox" : undefined,
          label: (item.title ?? "").replaceAll("%s", () => shownOf(clicked?.details)),
          enabled: item.enabled !== false,
          ...(isCheckbox && { checked: item.checked === true }),
          ...(items.length ? { items } : { click: () => this.choose(extension, item, clicked) }),
        },
      ];
    });
  }

  private async choose(extension: RunningExtension, item: ExtensionMenuItem, clicked?: Clicked) {
    // Read before the check changes, as the extension is told both states. A radio that was
    // already chosen reports true for both.
    const wasChecked = item.checked === true;
    if (item.type === "checkbox") item.checked = !wasChecked;
    if (item.type === "radio") chooseRadio(extension.menuItems, item);
    const { details, browserTabId } = clicked ?? {};
    const tab = browserTabId === undefined ? undefined : this.tabOf(browserTabId);
    // The tab's address comes first, and the frame's stands in when no tab is known. `frameUrl` is
    // left out when both are the same.
    const pageUrl = toPageUrl(tab?.url ?? details?.frameURL ?? "");
    const frameUrl = toPageUrl(details?.frameURL ?? "");
    const canCheck = item.type === "checkbox" || item.type === "radio";
    const isChecked = canCheck && { checked: item.checked, wasChecked };
    const info = {
      menuItemId: item.id,
      parentMenuItemId: item.parentId,
      editable: details?.isEditable ?? false,
      pageUrl,
      frameUrl: frameUrl === pageUrl ? undefined : frameUrl,
      linkUrl: details?.linkURL || undefined,
      srcUrl: details?.srcURL || undefined,
      mediaType: details?.mediaType === "none" ? undefined : details?.mediaType,
      selectionText: details?.selectionText || undefined,
      ...isChecked,
    };
    if (isChecked) void extension.saveMenuItems();
    // Granted before the event is sent, so that the tab is described to the extension, and its
    // listener runs, with the grant in place.
    if (tab) await this.grants.grant(extension, tab);
    // The event waits until the extension has started; if that fails, none is sent.
    await extension.started;
    extension.tell("contextMenus.onClicked", [info, asSeenBy(extension, tab)]);
  }
}

type MenuItems = ReadonlyMap<string, ExtensionMenuItem>;

/** The selected words, as an item names them. */
function shownOf({ selectionText = "" }: Partial<ContextMenuDetails> = {}): string {
  // Split by code points, so the cut never halves a surrogate pair. 40 letters stay whole; of 41
  // the first 40 are shown, with an ellipsis.
  const letters = [...selectionText.trim()];
  const shown = letters.slice(0, longestShownSelection).join("");
  return letters.length > longestShownSelection ? `${shown}…` : shown;
}

/** Of the items that stand together, with nothing else between them, one is chosen. */
function radioGroup(items: MenuItems, item: ExtensionMenuItem): ExtensionMenuItem[] {
  const beside = [...items.values()].filter(({ parentId }) => parentId === item.parentId);
  // The item must be the stored object itself, as it is found by identity. For C in [A, separator,
  // B, C, plain item] the last other before it is at 1, so the group starts at 2; the next other
  // is at 4, which gives [B, C]. With no other item on a side, the group reaches to that end.
  const place = beside.indexOf(item);
  const isOther = ({ type }: ExtensionMenuItem) => type !== "radio";
  const start = beside.slice(0, place).findLastIndex(isOther) + 1;
  const end = beside.findIndex((each, index) => index > place && isOther(each));
  return beside.slice(start, end < 0 ? undefined : end);
}

function chooseRadio(items: MenuItems, item: ExtensionMenuItem) {
  // Changes the stored items in place; saving is left to the caller.
  for (const each of radioGroup(items, item)) each.checked = each === item;
}

function isFor(item: ExtensionMenuItem, details: ContextMenuDetails): boolean {
  const { contexts = ["page"], documentUrlPatterns, targetUrlPatterns } = item;
  const { frameURL, linkURL, srcURL, mediaType, isEditable, selectionText } = details;
  const shown = [
    linkURL && "link",
    mediaType !== "none" && mediaType,
    isEditable && "editable",
    selectionText && "selection",
  ].filter(Boolean);
  // "page" counts when nothing more specific was clicked, so an item without `contexts` is missing
  // on a link or a selection unless it also names those.
  if (shown.length === 0) shown.push("page");
  const isShown = contexts.some((context) => context === "all" || shown.includes(context));
  const isThere =
    !documentUrlPatterns || matchPatterns(documentUrlPatterns).test(withoutFragment(frameURL));
  // For an image inside a link the link's address is tested, not the image's. A missing list of
  // patterns sets no limit.
  const isTarget =
    !targetUrlPatterns || matchPatterns(targetUrlPatterns).test(withoutFragment(linkURL || srcURL));
  return isShown && isThere && isTarget;
}
