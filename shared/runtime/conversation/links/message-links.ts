/*
 * Builds the views for the links and citations of a message, adding titles, favicons and previews
 * to what `linkChipViewFor` finds out. Two keys decide what counts as the same: `previewKey` for a
 * page, `linkIconKey` for an icon. `firstOfEach` drops repeats by either and keeps the order.
 */
import { textOf } from "../../../json.ts";
import type { JsonRecord } from "../../../types/chat.ts";
import { parseLinkTarget } from "../../../url/deep-link.ts";
import { parseUrl } from "../../../url/own-addresses.ts";
import { linkHostname } from "../../../url/web-address.ts";
import { type LinkChipView, linkChipViewFor } from "./link-chip-view.ts";

export interface LinkMetadata {
  citedText?: string;
  favicon?: string;
  image?: string;
  siteName?: string;
}

/** The same for all ways to write one link. */
export function previewKey(url: string): string {
  const target = parseLinkTarget(url);
  switch (target.type) {
    case "drive-file":
      return `drive:${target.containerId}:${target.path}`;
    case "app-preview":
      return `app:${target.appId}`;
    case "external": {
      const page = parseUrl(target.url);
      if (!page) return `ext:${target.url}`;
      return `ext:${page.host.toLowerCase()}${page.pathname.replace(/\/+$/, "") || "/"}${page.search}`;
    }
    default:
      return `raw:${url}`;
  }
}

export function linkChipViewWithMeta(
  url: string,
  title: string | null | undefined,
  { citedText, favicon, image, siteName }: LinkMetadata,
): LinkChipView {
  const view = linkChipViewFor(url, title ?? "");
  const { href, iconDescriptor: icon } = view;
  const isUntitled = !view.isInternal && [href, url].includes(view.label);
  return {
    ...view,
    label: isUntitled ? linkHostname(href) || href : view.label,
    iconDescriptor: icon.kind === "favicon" && favicon ? { ...icon, url: favicon } : icon,
    citedText,
    previewImage: image ?? null,
    siteName: siteName ?? null,
  };
}

export function citationChipView(citation: {
  url: string;
  title?: string | null;
  citedText?: string;
}): LinkChipView {
  return linkChipViewWithMeta(citation.url, citation.title, { citedText: citation.citedText });
}

/** One view for each page that the `links` of a message name; the first record of a page counts. */
export function messageLinkViews(
  records: readonly JsonRecord[] | null | undefined,
): LinkChipView[] {
  const views = (records ?? []).flatMap((record) => {
    const url = textOf(record?.url);
    // A record without an address is passed over, and so is a null one.
    if (!url) return [];
    return linkChipViewWithMeta(url, textOf(record.title), {
      citedText: textOf(record.citedText),
      favicon: textOf(record.favicon),
      image: textOf(record.image),
      siteName: textOf(record.siteName),
    });
  });
  return firstOfEach(views, ({ href }) => previewKey(href));
}

export function linkViewsByKey(views: readonly LinkChipView[]): Map<string, LinkChipView> {
  // Here the last of two equal keys would win, unlike in `firstOfEach`. Look up with `previewKey`,
  // not with the plain address.
  return new Map(views.map((view) => [previewKey(view.href), view]));
}

/**
 * Threads stay apart even where they share an icon. Pages of one site count as one unless the icon
 * has a `pageUrl`. The prefixes keep the sorts from colliding.
 */
export function linkIconKey({ threadId, iconDescriptor: icon }: LinkChipView): string {
  if (threadId) return `thread:${threadId}`;
  if (icon.kind === "favicon") return `favicon:${icon.pageUrl ?? icon.hostname}`;
  return icon.kind === "named" ? `named:${icon.name}` : `drive:${JSON.stringify(icon.descriptor)}`;
}

export function distinctLinkIcons(views: readonly LinkChipView[]): LinkChipView[] {
  return firstOfEach(views, linkIconKey);
}

function firstOfEach(views: readonly LinkChipView[], keyOf: (view: LinkChipView) => string) {
  const firsts = new Map<string, LinkChipView>();
  for (const view of views) {
    const key = keyOf(view);
    if (!firsts.has(key)) firsts.set(key, view);
  }
  return [...firsts.values()];
}
