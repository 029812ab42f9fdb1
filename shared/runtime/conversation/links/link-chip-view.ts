/*
 * Turns an address or a stored mention into one view that tells what the link is and how it looks.
 * `linkChipViewFor` is the way in: it tries a bare file path, then a mention link, then the parsed
 * target, and the first that fits builds the view. Views of things in the space start from
 * `internalChip` and override parts of it; external links are spelled out. Icons and accents come
 * from the item type, the app or the route.
 */
import { msg } from "@lingui/core/macro";
import { ownValue } from "../../../json.ts";
import { translate } from "../../../locale/i18n.ts";
import type { Mention } from "../../../types/mention.ts";
import { type DeepLinkRoute, type PreviewType, parseLinkTarget } from "../../../url/deep-link.ts";
import { parseMentionLink } from "../../../url/parse-mention-link.ts";
import { linkHostname } from "../../../url/web-address.ts";
import {
  type DriveItemIcon,
  fileItemIcon,
  folderAccentRgb,
  iconForItemType,
} from "../../ground/icons/drive-item-icon.ts";
import { fileTypeIconName } from "../../ground/icons/file-type-icon.ts";
import { itemSubtitle } from "../../ground/icons/item-subtitle.ts";
import { appAccentRgb } from "../../ground/icons/seeded-avatar.ts";

/**
 * The keys also make up `LinkTargetKind`. `mentionLinkKind` accepts a key added here as a mention
 * type too, unless it is listed there as an exception.
 */
const kindIcons = {
  app: "package",
  store: "package",
  automation: "clock",
  skill: "brain",
  thread: "chat-circle",
  file: "file",
  folder: "folder",
  secret: "key",
  "secret-collection": "folder-lock",
  "app-preview": "package",
  external: "globe",
  tab: "browser",
  "browser-tab": "globe",
  terminal: "terminal",
};

export type LinkTargetKind = keyof typeof kindIcons;

/**
 * `kind` says which fields are there. A favicon's `url` may be null, with the hostname still
 * known.
 */
export type ChipIconDescriptor =
  | { kind: "drive"; descriptor: DriveItemIcon }
  | { kind: "favicon"; url: string | null; hostname: string; pageUrl?: string | null }
  | { kind: "named"; name: string };

type MentionIds = Pick<
  Mention,
  "itemType" | "appId" | "threadId" | "tabId" | "browserTabId" | "sessionId"
>;

/** What a link is, and how it looks. */
export interface LinkChipView extends MentionIds {
  kind: LinkTargetKind;
  label: string;
  subtitle?: string;
  /**
   * Empty for a mention without an address.
   */
  href: string;
  showTabMarker: boolean;
  /** It names something of the space. */
  isInternal: boolean;
  /** Else it is a plain link. */
  isChip: boolean;
  iconDescriptor: ChipIconDescriptor;
  /** The label's colour as "r, g, b". */
  accent: string | null;
  /** The address whose preview shows under the pointer. */
  hoverKey: string | null;
  /**
   * Nothing here sets this or the two below; `linkChipViewWithMeta` adds them.
   */
  citedText?: string;
  previewImage?: string | null;
  siteName?: string | null;
}

/** What the colour of a chip depends on. */
export interface AccentCandidate extends Pick<Mention, "itemType" | "appId"> {
  type: string;
}

const PREVIEWABLE_FILE_TYPES: readonly PreviewType[] = ["image", "html", "video", "audio"];

/**
 * Label and icon for each route type. The labels are only message descriptors, translated in
 * `routeChipView` at each call, so they follow the language of that moment.
 */
const routeLooks = {
  app: [msg`App`, "package"],
  store: [msg({ message: "Store", context: "app store" }), "package"],
  automation: [msg`Automation`, "clock"],
  skill: [msg`Skill`, "brain"],
  thread: [msg`Thread`, "chat-circle"],
  message: [msg`In reply to`, "chat-circle"],
  "secret-collection": [msg`Secret collection`, "folder-lock"],
  secret: [msg`Secret`, "key"],
  settings: [msg`Settings`, "gear"],
  customize: [msg`Integrations`, "gear"],
  desktop: [msg`Desktop`, "globe"],
  "browser-tab": [msg`Browser tab`, "globe"],
  terminal: [msg`Terminal`, "terminal"],
  tab: [msg`Tab`, "browser"],
  new: [msg`New thread`, "chat-circle"],
  connect: [msg`Chat link`, "globe"],
} as const;

/**
 * Spread first in a view, so that whatever comes after it wins, as `isChip: false` does in
 * `fileView`.
 */
const internalChip = { showTabMarker: false, isInternal: true, isChip: true, accent: null };

/** What sites and machines nearby mostly end in, beside the names of countries. */
const hostEndings = new Set(
  `app biz blog cloud com dev edu gov info int mil net online org shop site store tech
  academy agency art center chat club community company design digital education email events
  finance foundation fun games global group guide health help institute life live media museum
  network news page social software solutions space studio support systems team today tools travel
  university video wiki world zone
  box corp home internal intranet lan local localhost test`.split(/\s+/),
);

/** Each trade has files of its own, so whatever doesn't end as a host names a file. */
function isFileName(name: string): boolean {
  // A known file type goes before the check of endings: "plan.md" is a file although MD is also a
  // country's code.
  if (fileTypeIconName(name) !== "file") return true;
  const [, ending] = /\.([a-z][a-z\d]*)$/i.exec(name) ?? [];
  if (!ending || hostEndings.has(ending.toLowerCase())) return false;
  const regions = new Intl.DisplayNames("en", { type: "region", fallback: "none" });
  // Two letters that name no region are a file's ending: "de.po" is a file, while "example.co.uk"
  // is not.
  return !/^[a-z]{2}$/i.test(ending) || !regions.of(ending.toUpperCase());
}

/** Agents name a line as compilers do, in "plan.ts:12" or "plan.ts:12:3". */
export function withLineAsPart(address: string): string {
  // "main.ts:12:3" becomes "main.ts#L12", without the column. "localhost:3000" has the same form
  // but neither a slash nor a file's name before the colon, so it stays as it is.
  const [, path = "", line] = address.match(/^([^:]+):(\d+)(?::\d+)?$/) ?? [];
  const isFile = path.includes("/") || isFileName(path);
  return line && isFile ? `${path}#L${line}` : address;
}

/** Whether an address names a file by nothing but its path. "plan.md" does, though it could be a host too. */
export function isFilePath(link: string): boolean {
  const address = withLineAsPart(link);
  if (/^([a-z][a-z\d+.-]*:|\/\/|www\.|[#?]|$)/i.test(address)) return false;
  const [first = "", ...rest] = address.replace(/[?#].*/, "").split("/");
  const isHost = /^(([a-z\d-]+\.)+[a-z]{2,}|localhost|\d+(\.\d+){3}(:\d+)?)$/i.test(first);
  // A host followed by a path is a web address: "example.com/plan.md" is none of ours, but
  // "docs/plan.md" is a file, as "docs" is no host. A host-like name standing alone is left to
  // `isFileName`.
  return !isHost || (rest.length === 0 && isFileName(first));
}

export function linkChipViewFor(link: Mention | string, text = ""): LinkChipView {
  if (typeof link !== "string") return mentionChipView(link, fileHoverKey(link.url ?? ""));
  const label = text || link;
  // Must come before the parsing below, which could take "plan.md" for a host. `href` keeps the
  // link as written, while the icon is found without its line: "main.ts:12:3" gets that of
  // "main.ts".
  if (isFilePath(link))
    return { ...fileView(withLineAsPart(link)), label, href: link, hoverKey: null };
  const mention = parseMentionLink(link, label);
  if (mention) return mentionChipView(mention, fileHoverKey(link));

  const target = parseLinkTarget(link);
  if (target.type === "deep-link") return routeChipView(target.route, link, label);
  if (target.type === "app-preview") {
    const { type: kind, url: href } = target;
    const iconDescriptor = { kind: "named", name: linkTargetIcon(kind) } as const;
    return { ...internalChip, kind, label, href, iconDescriptor, hoverKey: href };
  }
  const href = target.url;
  if (target.type === "drive-file") {
    return { ...fileView(target.path), label, href, hoverKey: fileHoverKey(href) };
  }
  // The favicon's address is unknown here; `linkChipViewWithMeta` puts it in when the message
  // brings one.
  return {
    kind: "external",
    label,
    href,
    showTabMarker: false,
    isInternal: false,
    isChip: false,
    iconDescriptor: { kind: "favicon", url: null, hostname: linkHostname(href) },
    accent: null,
    hoverKey: href,
  };
}

function fileView(path: string) {
  // The icon depends on the last part of the path alone, without query or fragment:
  // "docs/plan.md#L3" counts as "plan.md".
  const descriptor = fileItemIcon(
    path
      .replace(/[?#].*/, "")
      .split("/")
      .at(-1),
  );
  const iconDescriptor = { kind: "drive", descriptor } as const;
  return { ...internalChip, kind: "file", isChip: false, iconDescriptor } as const;
}

/**
 * The caller works out `hoverKey`, since the address to preview may be the link itself and not
 * `mention.url`.
 */
export function mentionChipView(mention: Mention, hoverKey: string | null): LinkChipView {
  const { type, label, itemType, appId, threadId, tabId, browserTabId, sessionId } = mention;
  const kind = mentionLinkKind(type);
  return {
    ...internalChip,
    ...{ kind, label, itemType, appId, threadId, tabId, browserTabId, sessionId, hoverKey },
    subtitle: mention.subtitle ?? itemSubtitle(mention) ?? undefined,
    href: mention.url ?? "",
    showTabMarker: mention.showTabMarker === true || type === "tab",
    iconDescriptor: chipIconDescriptorFor(mention, kind),
    accent: mentionAccent(mention),
  };
}

/** A mention comes from stored text, and may be of a type that this client does not know. */
export function mentionLinkKind(type: string): LinkTargetKind {
  // Only own keys count, so a type such as "toString" is not taken for a known one. The three
  // exceptions are kinds of links, not of mentions, and end as "file" like unknown types.
  const isKnown = Object.hasOwn(kindIcons, type);
  return isKnown && !["store", "app-preview", "external"].includes(type)
    ? (type as LinkTargetKind)
    : "file";
}

export function linkTargetIcon(kind: string): string {
  return ownValue(kindIcons, kind) ?? "globe";
}

export type IconCandidate = Omit<Partial<Mention>, "type"> & { type: string; label: string };

export function chipIconDescriptorFor(mention: IconCandidate, kind: string): ChipIconDescriptor {
  const { type, label, path, pageUrl, faviconUrl } = mention;
  // Mentions without an `itemType` still get a drive icon if their own type is one of these three.
  // This goes before favicons and named icons.
  const itemType = mention.itemType ?? ["app", "folder", "file"].find((known) => known === type);
  if (itemType) {
    const descriptor = iconForItemType(itemType, {
      appId: itemType === "app" ? mention.appId : null,
      appName: label,
      name: path?.split("/").findLast(Boolean) ?? label,
    });
    return { kind: "drive", descriptor };
  }
  if (pageUrl || faviconUrl) {
    const hostname = linkHostname(pageUrl ?? "");
    return { kind: "favicon", url: faviconUrl ?? null, hostname, pageUrl };
  }
  return { kind: "named", name: mention.iconName ?? linkTargetIcon(kind) };
}

export function appIdOf({ type, itemType, appId }: AccentCandidate): string | null {
  // An empty `appId` counts as none, hence `||` and not `??`.
  return ((type === "app" || itemType === "app") && appId) || null;
}

/**
 * The app's colour goes first, then that of a folder's icon. Everything else has none.
 */
export function mentionAccent(candidate: AccentCandidate): string | null {
  const appId = appIdOf(candidate);
  if (appId) return appAccentRgb(appId);
  const icon = candidate.itemType ? iconForItemType(candidate.itemType) : null;
  return icon?.kind === "folder" ? (ownValue(folderAccentRgb, icon.color) ?? null) : null;
}

/**
 * Null keeps the pointer from showing a preview: "a.png" on the drive gives its own address,
 * "a.txt" gives null.
 */
function fileHoverKey(url: string): string | null {
  const target = parseLinkTarget(url);
  const hasPreview =
    target.type === "drive-file" && PREVIEWABLE_FILE_TYPES.includes(target.previewType);
  return hasPreview ? url : null;
}

function routeChipView({ type }: DeepLinkRoute, href: string, text: string): LinkChipView {
  const [routeText, name] = routeLooks[type];
  const routeLabel = translate(routeText);
  // `linkChipViewFor` passes the link itself where there is no text, so that counts as no label of
  // its own.
  const ownLabel = text === href ? undefined : text;
  return {
    ...internalChip,
    kind: type === "store" ? "store" : "external",
    label: type === "message" ? routeLabel : (ownLabel ?? routeLabel),
    subtitle: type === "message" ? ownLabel : routeLabel,
    href,
    iconDescriptor: { kind: "named", name },
    hoverKey: null,
  };
}
