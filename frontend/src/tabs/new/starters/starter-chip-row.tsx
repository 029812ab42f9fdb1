/*
 * Draws a wrapping row of starter chips, with a menu for the further ones at its end. A click on a
 * chip goes one of two ways: an id that stands in a small table opens a gallery through the
 * caller's callback, and any other id is activated in the store. The store holds which starter is
 * active; the row only reads that to mark the matching chip or menu item. Items of the menu go to
 * the store by a method of their own and do not open a gallery.
 */
import { t } from "@lingui/core/macro";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { RobotIcon } from "@phosphor-icons/react/Robot";
import { RocketIcon } from "@phosphor-icons/react/Rocket";
import { SparkleIcon } from "@phosphor-icons/react/Sparkle";
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import type { NewTabStarters } from "#shared/runtime/workspace/new-tab/starters/new-tab-starters.ts";
import {
  moreStarterChips,
  type PromptCategory,
  primaryStarterChips,
} from "#shared/runtime/workspace/new-tab/starters/prompt-categories.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import type { GalleryCategory } from "./example-gallery-modal.tsx";

/**
 * Keyed by the icon names that the chips carry. A chip without an icon skips the lookup.
 */
const STARTER_ICONS = {
  rocket: <RocketIcon size={16} />,
  window: <BrowsersIcon size={16} />,
  robot: <RobotIcon size={16} />,
  sparkle: <SparkleIcon size={16} />,
};

/**
 * Partial because a missing entry has a meaning: `build` opens the gallery at `app`, while a
 * category that is not listed gives undefined, and its chip activates the starter instead. Adding
 * an entry here therefore changes what a click does.
 */
const STARTER_GALLERY_CATEGORY: Partial<Record<PromptCategory, GalleryCategory>> = {
  build: "app",
  website: "website",
  agent: "agent",
};

const Row = styled.div`
  display: flex;
  flex-wrap: wrap;
  justify-content: center;
  gap: ${spacing.md}px;
  margin: 20px 0;
`;

/**
 * The relative position is what the badge is placed against. React writes a false `aria-current`
 * out as the text "false", so the selector has to ask for the value "true" and not just for the
 * attribute.
 */
const Chip = styled.button.attrs({ type: "button" })`
  position: relative;
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  height: 34px;
  padding: 0 14px;
  border: 1px solid var(--border-strong);
  border-radius: 17px;
  background: none;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;

  &:is(:hover, :focus-visible, [aria-current="true"]) {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

/**
 * Sticks out of the chip's upper left corner, by 8 px and 4 px, and takes no room in its flex
 * layout.
 */
const Badge = styled.span`
  position: absolute;
  top: -8px;
  left: -4px;
  padding: 1px 6px;
  border-radius: 8px;
  background: var(--blue);
  color: white;
  font-size: 10px;
  font-weight: 600;
`;

export const StarterChipRow = observer(function StarterChipRow(props: {
  starters: NewTabStarters;
  onOpenGallery(category: GalleryCategory): void;
}) {
  const { starters, onOpenGallery } = props;
  const { activeStarterId } = starters;
  const row = useRef<HTMLDivElement>(null);
  // Runs once the chips are in the document, and again when the active id changes. Only the
  // primary chips carry the attribute, so for a starter from the menu the query finds nothing and
  // nothing scrolls.
  useEffect(() => {
    row.current
      ?.querySelector(`[data-starter-id="${activeStarterId}"]`)
      ?.scrollIntoView({ behavior: "smooth", block: "nearest", inline: "center" });
  }, [activeStarterId]);

  return (
    <Row ref={row}>
      {primaryStarterChips().map(({ id, label, icon, badge }) => {
        const gallery = STARTER_GALLERY_CATEGORY[id];
        return (
          <Chip
            key={id}
            data-starter-id={id}
            aria-current={id === activeStarterId}
            onClick={() => (gallery ? onOpenGallery(gallery) : starters.activateStarter(id))}
          >
            {icon && STARTER_ICONS[icon]}
            {label}
            {badge && <Badge>{t`New`}</Badge>}
          </Chip>
        );
      })}
      <BrowserDropdownMenu>
        <BrowserDropdownMenuTrigger>
          <Chip aria-current={starters.isMoreStarterActive}>
            {t`More`}
            <CaretDownIcon size={12} />
          </Chip>
        </BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          {moreStarterChips().map(({ id, label }) => (
            <BrowserMenuItem
              key={id}
              checked={id === activeStarterId}
              onSelect={() => starters.showMoreStarter(id)}
            >
              {label}
            </BrowserMenuItem>
          ))}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
    </Row>
  );
});
