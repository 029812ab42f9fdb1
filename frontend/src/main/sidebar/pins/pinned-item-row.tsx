/*
 * Draws one pin in the form that its config calls for. A drive folder becomes a PinnedFolder,
 * loaded on demand; a config that belongs to a tab becomes a row that activates the pin and can
 * unpin it by button or context menu; any other config draws nothing. The drag handlers and flags
 * come from the parent and are only passed on, so the order of the pins is not kept here.
 */
import { t } from "@lingui/core/macro";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { observer } from "mobx-react-lite";
import { type ComponentProps, useRef } from "react";
import styled from "styled-components";
import { tabIconForConfig } from "#shared/runtime/ground/icons/tab-icon.ts";
import { isTabConfig, type SidebarPin } from "#shared/runtime/workspace/sidebar/sidebar-pins.ts";
import { pinMatchesConfig } from "#shared/runtime/workspace/tabs/pins/pinned-item.ts";
import { TabIconView } from "../../../components/icon/tab-icon-view.tsx";
import { ContextMenuTrigger } from "../../../components/menu/native-menu-triggers.tsx";
import { onDemand } from "../../../components/on-demand.tsx";
import { RowActionButton } from "../../../components/row-actions/row-action-button.tsx";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { TreeRow, TreeRowIcon, TreeRowLabelText } from "../../../components/tree/tree-row.tsx";
import { TreeRowContainer } from "../../../components/tree/tree-row-container.tsx";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import { runtime } from "../../../runtime.ts";

/**
 * An inset shadow takes up no room, so the rows do not shift while the mark moves during a drag.
 */
const Row = styled(TreeRowContainer)`
  &[data-drop-target] {
    box-shadow: inset 0 1.5px var(--accent);
  }
`;

interface PinnedItemRowProps extends ComponentProps<typeof TreeRowContainer> {
  pin: SidebarPin;
  /** The pin that is being dragged would land here. */
  isDropTarget: boolean;
}

const PinnedFolder = onDemand(async () => {
  // The import starts before the tree is awaited, so that both load at the same time. The
  // component is handed over only after openTree has finished, so a pinned folder does not render
  // ahead of it.
  const view = import("../../../drive/pinned-folder.tsx");
  await runtime.drive.openTree();
  return (await view).PinnedFolder;
});

export const PinnedItemRow = observer(function PinnedItemRow(props: PinnedItemRowProps) {
  const { pin, isDropTarget, ...dragProps } = props;
  // The hooks stand before the early returns, since React needs the same hooks in every render
  // even if the config changes its type. For a folder this ref stays null.
  const row = useRef<HTMLDivElement>(null);
  useFocusNeighbor(row);
  const { id, config, title } = pin;
  if (config.type === "drive-folder")
    return (
      <PinnedFolder
        itemId={config.driveItemId}
        title={title}
        {...dragProps}
        isDropTarget={isDropTarget}
      />
    );
  if (!isTabConfig(config)) return null;

  const { all, sidebarPins } = runtime.panes;
  // The pin counts as active if it matches the active tab of any pane, so more than one row can be
  // marked when several panes are open. A pane without an active tab does not count.
  const isActive = all.some(
    ({ tabs: { activeTab } }) => activeTab && pinMatchesConfig(config, activeTab.config),
  );
  const unpin = () => sidebarPins.unpin(id);
  // The drag props are spread first, so that the row's own role, click and key handling win over
  // them. The drop mark must be undefined and not false: React would write a data attribute of
  // "false", and the style above asks only whether the attribute is there.
  return (
    <ContextMenuTrigger items={[{ type: "item", id: "unpin", label: t`Unpin` }]} onSelect={unpin}>
      <Row
        {...dragProps}
        ref={row}
        draggable
        role="link"
        aria-label={title}
        aria-current={isActive}
        selected={isActive}
        data-drop-target={isDropTarget || undefined}
        tabIndex={0}
        onClick={() => sidebarPins.activate(id)}
        onKeyDown={({ key }) => key === "Enter" && sidebarPins.activate(id)}
      >
        <TreeRow depth={0}>
          <TreeRowIcon>
            <TabIconView icon={tabIconForConfig(config)} size={16} />
          </TreeRowIcon>
          <TreeRowLabelText>{title}</TreeRowLabelText>
          <OverlayTooltip text={t`Unpin`}>
            <RowActionButton
              aria-label={t`Unpin`}
              onClick={(event) => {
                // The button lies inside the row, whose click handler would otherwise activate the
                // pin that is being removed.
                event.stopPropagation();
                unpin();
              }}
            >
              <PushPinIcon size={13} weight="fill" />
            </RowActionButton>
          </OverlayTooltip>
        </TreeRow>
      </Row>
    </ContextMenuTrigger>
  );
});
