/*
 * Decides how one link in a text appears: as bare children, as a `MentionChip` or as a
 * `PlainLink`, with a hover preview around it where one is wanted. `ResourceChip` takes the view
 * it is given or builds one from the address and its text, then lets what the message knows of the
 * page improve the icon. Clicks on either form go through `followLink` with the opener from the
 * context, while the menu of a plain link calls that opener itself.
 */
import { t } from "@lingui/core/macro";
import { type HTMLAttributes, type MouseEvent, type ReactNode, useContext } from "react";
import styled from "styled-components";
import {
  isFilePath,
  type LinkChipView,
  linkChipViewFor,
} from "#shared/runtime/conversation/links/link-chip-view.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { runtime } from "../../runtime.ts";
import { ContextMenuTrigger } from "../menu/native-menu-triggers.tsx";
import { PageServicesContext } from "../page-services.ts";
import { textIn } from "../text-in.ts";
import { followLink } from "./follow-link.ts";
import { ChipDisplayMode, useMessageLinkFor, useOpener } from "./link-context.ts";
import { LinkHoverPreview } from "./link-hover-preview.tsx";
import { MentionChip } from "./mention-chip.tsx";

const Anchor = styled.a`
  color: var(--blue);
  text-decoration: none;

  &:is(:hover, :focus-visible) {
    text-decoration: underline;
  }
`;

interface ResourceChipProps {
  view?: LinkChipView;
  href?: string;
  /** The label, in place of the view's. */
  children?: ReactNode;
  interactive?: boolean;
  selected?: boolean;
}

/** One link: a chip when it names something of the space or stands alone, else a plain link. */
export function ResourceChip({
  href,
  children,
  interactive = true,
  selected,
  view: given,
}: ResourceChipProps) {
  const mode = useContext(ChipDisplayMode);
  const { embeds } = useContext(PageServicesContext) ?? {};
  const own = given ?? (href ? linkChipViewFor(href, textIn(children)) : undefined);
  // With no view these two hooks get an empty address, since they must run in each render and so
  // stand before the early returns.
  const known = useMessageLinkFor(own?.href ?? "");
  const open = useOpener(own?.href ?? "");
  if (!own) return children;
  // A place in the text itself is none that could be opened.
  if (canRunAsScript(own.href) || /^[#?]/.test(own.href)) return children ?? own.label;

  // Only a link out of the space has a page to preview; what the message knows of it goes before
  // the link's own view.
  const page = own.isInternal ? undefined : (known ?? own);
  // Only the icon is taken over: label, address and the choice between chip and plain link stay
  // the link's own.
  const view = page ? { ...own, iconDescriptor: page.iconDescriptor } : own;
  const link =
    view.isChip || mode === "block" ? (
      <MentionChip
        {...{ view, interactive, selected }}
        onOpen={(event) => followLink(event, view.href, open)}
      >
        {children}
      </MentionChip>
    ) : (
      <PlainLink href={view.href}>{children ?? view.label}</PlainLink>
    );

  if (!interactive || !view.hoverKey || embeds === "none") return link;
  return (
    <LinkHoverPreview url={view.hoverKey} preview={page}>
      {link}
    </LinkHoverPreview>
  );
}

function PlainLink({ href, ...rest }: HTMLAttributes<HTMLElement> & { href: string }) {
  const open = useOpener(href);
  // Serves the plain click and, for a file path, the middle button. The auxiliary click event
  // comes for the right button too, hence the test for button 1 below.
  const follow = (event: MouseEvent) => followLink(event, href, open);
  // A browser would take the path for one of this page.
  const followInBackground = (event: MouseEvent) => event.button === 1 && follow(event);
  const items: NativeMenuItem[] = [
    { type: "item", id: "open", label: t`Open` },
    { type: "item", id: "background", label: t`Open in background` },
    { type: "item", id: "copy", label: t`Copy link address` },
  ];
  // "open" gives `activate: true` and "background" gives `activate: false`; "copy" opens nothing.
  const choose = (id: string) => {
    if (id === "copy") void runtime.copyToClipboard(href);
    else open(href, { activate: id === "open" });
  };
  return (
    <ContextMenuTrigger items={items} onSelect={choose}>
      <Anchor
        {...rest}
        href={href}
        onClick={follow}
        onAuxClick={isFilePath(href) ? followInBackground : undefined}
      />
    </ContextMenuTrigger>
  );
}
