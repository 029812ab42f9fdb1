/*
 * Supplies the styled parts that chips are built from, and TabLabel, which fills them with a tab's
 * icon, title, count and status. A chip's state arrives as data attributes. Its single-state rules
 * weigh the same, because ":where" adds no specificity, so their order decides: hover yields to
 * active, active to active in the focused pane, and that to selected. Moving a rule changes which
 * state shows; only the last, for selected and active together, weighs more.
 */
import { t } from "@lingui/core/macro";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { OpenTab, TabMarks } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { TabIconView } from "../../../components/icon/tab-icon-view.tsx";
import { themed, tint } from "../../../components/tokens/colors.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { chipHeight } from "../strip-metrics.ts";
import { tabItemActions } from "./tab-item-actions.ts";

/**
 * The ground of the active chip in the focused pane. In other panes the active chip keeps the
 * primary background.
 */
const activeChipGround = themed({ light: "#fafafa", dark: "#343434" });

/** What tabs and pins are drawn on. */
export const Chip = styled.div`
  position: relative;
  display: flex;
  align-items: center;
  height: ${chipHeight}px;
  overflow: clip;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  transition: background-color 120ms;
  user-select: none;
  -webkit-app-region: no-drag;
  ${smoothCorners("14px")}

  &:hover:where(:not([data-single="true"])) {
    background: ${tint("--text-primary", 0.06)};
    color: var(--text-primary);
  }

  &[data-active="true"] {
    background: var(--bg-primary);
    box-shadow: inset 0 0 0 1px var(--border);
    color: var(--text-primary);
  }

  :where([data-pane-focused="true"]) &[data-active="true"] {
    background: ${activeChipGround};
    box-shadow: inset 0 0 0 1px var(--border), 0 1px 2px rgb(0 0 0 / 0.1);
  }

  &[data-selected="true"] {
    background: ${tint("--blue", 0.14)};
    box-shadow: inset 0 0 0 1px ${tint("--blue", 0.3)};
    color: var(--text-primary);
  }

  &[data-selected="true"][data-active="true"] {
    background: ${tint("--blue", 0.28)};
    box-shadow: inset 0 0 0 1px ${tint("--blue", 0.55)};
  }
`;

/** The icon, the title and what follows it. */
export const ChipFace = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.field}px;
  min-width: 0;
  height: 100%;
  padding-left: 9px;
  border-radius: inherit;
`;

/**
 * The fixed width lets titles start at the same place whatever the icon, and matches the default
 * icon size of TabLabel.
 */
export const ChipIconSlot = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 16px;
`;

/**
 * A title too long is faded over its last 10 px instead of ending in dots. "dir: auto" takes the
 * direction from the title itself, and for a right-to-left one the fade moves to the left, where
 * that title ends. "min-width: 0" lets it shrink below the width of its text.
 */
export const ChipTitle = styled.span.attrs({ dir: "auto" })`
  flex: 1;
  min-width: 0;
  overflow: clip;
  white-space: nowrap;
  mask-image: linear-gradient(to left, transparent, #000 10px);

  &:dir(rtl) {
    mask-image: linear-gradient(to right, transparent, #000 10px);
  }
`;

/** Closes a tab, or removes a pin. For the pointer only: a list of tabs can hold no buttons, and has Delete for this. */
export const ChipButton = styled.button.attrs({
  type: "button",
  tabIndex: -1,
  "aria-hidden": true,
})`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 20px;
  height: 20px;
  margin-right: 5px;
  padding: 0;
  border: 0;
  border-radius: 50%;
  outline: none;
  background: transparent;
  color: var(--text-secondary);

  &:hover {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

/**
 * The radius is half the line height of 16 px, so the ends are round, and the minimum width keeps
 * a single digit from making it narrower than it is high.
 */
const Count = styled.span`
  flex: none;
  min-width: 16px;
  padding: 0 ${spacing.sm}px;
  border-radius: 8px;
  background: var(--fill-hover);
  font-size: 10px;
  font-weight: 600;
  line-height: 16px;
  text-align: center;
`;

/**
 * The colour carries the meaning here, so it is kept in forced-colours mode, where the browser
 * would otherwise replace the background.
 */
const StatusMark = styled.span`
  flex: none;
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

/** What a chip shows of its tab. Only this is drawn again when the tab's title or icon changes. */
export const TabLabel = observer(function TabLabel(props: { tab: OpenTab; iconSize?: number }) {
  const { tab, iconSize = 16 } = props;
  const { tabIcon } = tab;
  // The cast allows reading marks that a kind of tab may not have. A missing badge counts as 0,
  // which draws no count, and a missing status draws no dot.
  const { tabBadge = 0, tabStatus } = tab as TabMarks;
  // Only the action of the left icon is used from the answer. The icon acts as a speaker when that
  // action is "toggle-audio".
  const hasSound = tabItemActions(tabIcon, false, false).leftIconAction === "toggle-audio";
  // Either false or a function. The test of the type also narrows the tab to one that has
  // toggleAudioMute. When it is false, the icon gets no handler and a click on it reaches the chip
  // like any other.
  const toggleSound = hasSound && tab.type === "browser" && (() => tab.toggleAudioMute());
  // Every status of another kind is drawn and announced as an error, so a new kind needs its own
  // case here.
  const isDirty = tabStatus?.kind === "dirty";
  return (
    <>
      {/* A click on the speaker is none on the tab. */}
      <ChipIconSlot onClick={toggleSound ? (event) => event.stopPropagation() : undefined}>
        <TabIconView icon={tabIcon} size={iconSize} onActivate={toggleSound || undefined} />
      </ChipIconSlot>
      <ChipTitle>{tab.displayTitle}</ChipTitle>
      {tabBadge > 0 && <Count>{tabBadge}</Count>}
      {tabStatus && (
        <StatusMark
          role="img"
          aria-label={isDirty ? t`Unsaved changes` : t`Error`}
          style={{ background: isDirty ? "var(--accent)" : "var(--error)" }}
        />
      )}
      {tab.type === "thread" && tab.isIncognitoThread && (
        <DetectiveIcon size={13} weight="fill" color="var(--purple)" aria-label={t`Incognito`} />
      )}
    </>
  );
});
