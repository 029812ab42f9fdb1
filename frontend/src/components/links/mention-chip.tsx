/*
 * Draws a link as a chip: an icon cell, then the label or the children given in its place. The
 * accent comes from the app's icon where `useChipAccent` knows one, else from the view, and
 * reaches the stylesheet as `--chip-accent`. Whether the chip is a working link or a plain span is
 * settled before it is drawn, and the styles follow from the attributes that this leaves on it.
 */
import { observer } from "mobx-react-lite";
import type { CSSProperties, HTMLAttributes, ReactNode } from "react";
import styled from "styled-components";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { themed, tint } from "../tokens/colors.ts";
import { LinkIcon } from "./link-icon.tsx";
import { useChipAccent } from "./use-chip-accent.ts";

/**
 * The data attributes are matched by presence, whatever their value. The pointer and the underline
 * hang on `href`, so a chip drawn as a span gets neither.
 */
const Chip = styled.a`
  border-radius: 4px;
  color: var(--blue);
  font-weight: 550;
  text-decoration: none;

  /* Accents are made for dark pages; on a light one, cyan could not be read. */
  &[data-accented] {
    color: ${themed({ light: "color-mix(in srgb, var(--chip-accent) 65%, black)", dark: "var(--chip-accent)" })};
  }

  &[href],
  &[href] * {
    cursor: pointer;
  }

  &[href]:is(:hover, :focus-visible) {
    text-decoration: underline;
  }

  &[data-selected] {
    background: ${tint("--blue", 0.2)};
  }
`;

/**
 * Positioned, so that the absolutely placed `TabMarker` sits at the corner of the icon.
 */
const IconCell = styled.span`
  position: relative;
  top: -0.08em;
  display: inline-flex;
  align-items: center;
  justify-content: center;
  min-width: 18px;
  height: 16px;
  margin-right: 0.2em;
  vertical-align: middle;
  user-select: none;
`;

/** Tells an open tab from the thing that it shows. */
export const TabMarker = styled.span`
  position: absolute;
  right: -1px;
  bottom: -2px;
  width: 8px;
  height: 6px;
  border: 1px solid currentColor;
  border-top-width: 2px;
  border-radius: 2px;
  background: var(--bg-main);
`;

interface MentionChipProps extends HTMLAttributes<HTMLElement> {
  view: LinkChipView;
  /** In place of the view's label. */
  children?: ReactNode;
  interactive?: boolean;
  selected?: boolean;
  onOpen?: HTMLAttributes<HTMLElement>["onClick"];
}

export const MentionChip = observer(function MentionChip({
  view,
  children,
  interactive = true,
  selected = false,
  onOpen,
  ...rest
}: MentionChipProps) {
  const { kind: type, itemType, appId, href } = view;
  const accent = useChipAccent({ type, itemType, appId }) ?? view.accent;
  // An address that could run as a script is treated like a chip that is not interactive: it gets
  // no `href` and no `onOpen`.
  const behaviour: HTMLAttributes<HTMLElement> & { href?: string; as?: string } =
    interactive && !canRunAsScript(href)
      ? { href, onClick: onOpen }
      : // A press would end the selection of the editor around.
        { as: "span", onMouseDown: (event) => event.preventDefault() };

  // The order of the spreads matters: what comes later wins, so a caller's `onClick` in `rest`
  // gives way to `onOpen`, and its class and style to those set here.
  return (
    <Chip
      {...rest}
      {...behaviour}
      className="tovane-mention-badge"
      data-accented={accent ? "" : undefined}
      data-selected={selected || undefined}
      style={accent ? ({ "--chip-accent": `rgb(${accent})` } as CSSProperties) : undefined}
    >
      <IconCell aria-hidden="true">
        <LinkIcon view={view} />
        {view.showTabMarker && <TabMarker />}
      </IconCell>
      {children ?? view.label}
    </Chip>
  );
});
