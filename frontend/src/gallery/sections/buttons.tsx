/*
 * Lays out the button family with its spinners, shimmers, tooltips and shortcut hints, so that
 * their variants and states can be compared side by side. Content runs every text button through
 * the same set of states and sizes, then adds hand-written samples for the parts that need props
 * of their own. Clicks that have no visible effect are written to the gallery's log. The little
 * state there is lives in two places: a selected flag shared by the text buttons, and a click
 * count kept within the overlay tooltip sample.
 */
import { GearIcon } from "@phosphor-icons/react/Gear";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useState } from "react";
import styled from "styled-components";
import {
  BlueButton,
  Button,
  DangerButton,
  OutlineButton,
  PlainButton,
  PrimaryButton,
  SecondaryButton,
} from "../../components/button/button.tsx";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { SplitButton } from "../../components/button/split-button.tsx";
import { openLink } from "../../components/links/open-link.ts";
import { shimmerStyle, textShimmerStyle } from "../../components/spinner/shimmer.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import { SimpleTooltip } from "../../components/tooltip/simple-tooltip.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * Content treats these alike, so a component added here must accept the same props: selected,
 * disabled, loading, $size and subtitle. It also needs a displayName that differs from the others,
 * since that name serves as the React key, the heading of the sample and the text in the log.
 */
const members = [
  Button,
  OutlineButton,
  PrimaryButton,
  SecondaryButton,
  DangerButton,
  BlueButton,
  PlainButton,
];

/**
 * The const assertion keeps the literal types, which lets each entry be passed as $size; a plain
 * array would widen them to string.
 */
const sizes = ["sm", "md", "lg", "xl", "card"] as const;

/**
 * The log shows the id and not the label, so choosing the first entry writes "split: copy", while
 * the main part of the button writes "split: Save". The second entry is switched off, to show such
 * an item in the menu.
 */
const splitItems = [
  { id: "copy", label: "Save a copy" },
  { id: "all", label: "Save all", enabled: false },
];

const Wide = styled.div`
  display: grid;
  gap: 8px;
  width: 240px;
`;

/**
 * The element has no content, so the fixed height is what keeps it from collapsing to nothing and
 * leaving the shimmer no area to run over.
 */
const Placeholder = styled.div`
  width: 240px;
  height: 32px;
  background: var(--fill-subtle);
  ${shimmerStyle()}
`;

const WorkingLabel = styled.span`
  ${textShimmerStyle({ baseColor: "var(--text-muted)" })}
`;

/**
 * A component of its own, so that counting a click redraws this sample alone and not the whole
 * page of buttons.
 */
function OverlayTooltips() {
  // The count feeds both the tooltip's text and its disabled flag, which shows a tooltip changing
  // while the pointer rests on its button. After the first click the text reads "Clicks: 1" and
  // the tooltip still works; the second click makes 2 > 1 true and silences it. Nothing resets the
  // count short of a remount.
  const [clicks, setClicks] = useState(0);
  return (
    <Sample name="OverlayTooltip">
      <OverlayTooltip
        text={`Clicks: ${clicks}`}
        shortcut="mod+e"
        side="bottom"
        disabled={clicks > 1}
      >
        <Button onClick={() => setClicks(clicks + 1)}>Silent after two clicks</Button>
      </OverlayTooltip>
      <SimpleTooltip content="Lies above native views">
        <Button>SimpleTooltip</Button>
      </SimpleTooltip>
    </Sample>
  );
}

function Content() {
  // One flag serves the whole list of members: clicking any "Selected" button flips that state in
  // all of them at once, which makes the selected and unselected looks easy to compare across
  // variants.
  const [isSelected, setSelected] = useState(true);
  return (
    <>
      {members.map((Member) => (
        <Sample key={Member.displayName} name={Member.displayName}>
          <Member onClick={() => gallery.writeLine(`click: ${Member.displayName}`)}>Rest</Member>
          <Member selected={isSelected} onClick={() => setSelected(!isSelected)}>
            Selected
          </Member>
          <Member disabled>Disabled</Member>
          <Member loading>Saving</Member>
          <Member loading="Saving…" />
          {sizes.map((size) => (
            <Member key={size} $size={size} subtitle="subtitle">
              {size}
            </Member>
          ))}
        </Sample>
      ))}
      <Sample name="Content of a button">
        <Wide>
          <Button fullWidth>Full width</Button>
          <Button fullWidth contentAlign="start" left={<PlusIcon />} right="⌘N">
            Start
          </Button>
          <Button fullWidth contentAlign="between" right="3">
            Between
          </Button>
        </Wide>
      </Sample>
      <Sample name="IconButton">
        <IconButton aria-label="Add">
          <PlusIcon />
        </IconButton>
        <IconButton aria-label="Add" $variant="primary" $size="xl">
          <PlusIcon />
        </IconButton>
        <IconButton aria-label="Adding" loading />
      </Sample>
      <Sample name="SplitButton">
        {(["default", "primary"] as const).map((variant) => (
          <SplitButton
            key={variant}
            $variant={variant}
            items={splitItems}
            onClick={() => gallery.writeLine("split: Save")}
            onSelect={(id) => gallery.writeLine(`split: ${id}`)}
          >
            Save
          </SplitButton>
        ))}
        <SplitButton loading items={splitItems} onSelect={() => {}}>
          Save
        </SplitButton>
      </Sample>
      <Sample name="ChromeIconButton">
        {[28, 30, 40].map((size) => (
          <ChromeIconButton key={size} $size={size} aria-label="Settings">
            <GearIcon />
          </ChromeIconButton>
        ))}
      </Sample>
      <Sample name="Spinner">
        <Spinner />
        <Spinner size={32} color="var(--blue)" />
      </Sample>
      <Sample name="SpinnerRing">
        <SpinnerRing />
        <SpinnerRing size={16} color="var(--success)" />
      </Sample>
      <Sample name="Shimmer">
        <Placeholder />
        <WorkingLabel>Reading the files of the project</WorkingLabel>
      </Sample>
      <Sample name="Tooltip">
        <Tooltip content="Saves the document" shortcut="mod+s">
          <Button>Small</Button>
        </Tooltip>
        <Tooltip content={"Two lines,\nthe second below the first"} size="lg" side="bottom">
          <Button>Large, below</Button>
        </Tooltip>
        <Tooltip content="Where the pointer is" followCursor>
          <Button style={{ width: 300 }}>Follows the pointer</Button>
        </Tooltip>
      </Sample>
      <OverlayTooltips />
      <Sample name="ShortcutHint">
        <ShortcutHint combo="mod+shift+k" />
        <ShortcutHint combo="escape" />
      </Sample>
      <Sample name="openLink">
        <PlainButton onClick={() => openLink("https://example.com/")}>example.com</PlainButton>
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Buttons", Content };
