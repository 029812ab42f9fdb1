/*
 * Lays out the row of controls under the composer's text: add button, mode, model, notification
 * priority, and the caller's actions at the right. The row measures its own width and tells the
 * controls through CompactToolbar whether to be compact. Choices are written to the ComposerInput
 * store and read back from it, and only the compact flag is local state.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { RoundButton } from "../actions/round-button.tsx";
import { CompactToolbar } from "../toolbar/compact-toolbar.ts";
import { ComposerModePill } from "../toolbar/composer-mode-pill.tsx";
import { ComposerModelSwitcher } from "../toolbar/composer-model-switcher.tsx";

// Few boxes have it, and it brings all that draws a menu. Nothing moves when it comes.
const NotificationPriorityPicker = onDemand(
  async () =>
    (await import("../toolbar/notification-priority-picker.tsx")).NotificationPriorityPicker,
  () => true,
);

/**
 * In pixels of the row's content box, so the row decides and not the window. Exactly 560 still
 * counts as compact.
 */
const COMPACT_TOOLBAR_WIDTH = 560;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  min-height: 32px;
`;

/**
 * Takes all the width that is left, which pushes the actions to the right edge. It is drawn even
 * without actions.
 */
const Actions = styled(Row)`
  flex: 1;
  justify-content: flex-end;
`;

export interface ComposerToolbarOptions {
  /** The controls at the right. */
  actions?: ReactNode;
  /**
   * Shown unless this is explicitly false; the other switches are off by default.
   */
  showPlusButton?: boolean;
  hideModelSwitcher?: boolean;
  /** The model that is chosen here counts for nothing else. */
  keepsModelToItself?: boolean;
  showNotificationPriority?: boolean;
}

/**
 * As an observer it draws again when the model or priority read from the store changes, without
 * the parent having to render.
 */
export const ComposerToolbar = observer(function ComposerToolbar(
  props: ComposerToolbarOptions & { store: ComposerInput; onAdd(): void },
) {
  const { store, showPlusButton = true } = props;
  const row = useRef<HTMLDivElement>(null);
  // The first render is the wide form, until the observer delivers its first measurement.
  const [isCompact, setCompact] = useState(false);

  // Runs once, as the row stays mounted for as long as the toolbar does. An observer reports the
  // size when it starts observing, so no separate first measurement is needed. Setting the same
  // boolean again changes nothing, so resizing draws the controls again only when the width
  // crosses the limit.
  useEffect(() => {
    const sizes = new ResizeObserver(([entry]) => {
      const width = entry?.contentRect.width;
      // A hidden tab measures 0.
      if (width) setCompact(width <= COMPACT_TOOLBAR_WIDTH);
    });
    if (row.current) sizes.observe(row.current);
    // Ends the observation with the component, so no later measurement sets its state.
    return () => sizes.disconnect();
  }, []);

  return (
    <CompactToolbar value={isCompact}>
      <Row ref={row}>
        {showPlusButton && <ComposerAddButton onClick={props.onAdd} />}
        <ComposerModePill store={store} />
        {!props.hideModelSwitcher && (
          <ComposerModelSwitcher
            modelId={store.modelId}
            setsDefault={!props.keepsModelToItself}
            onChange={(id) => store.setModelId(id)}
          />
        )}
        {props.showNotificationPriority && (
          <NotificationPriorityPicker
            priority={store.notificationPriority}
            onPriorityChange={(priority) => store.setNotificationPriority(priority)}
            onKeyboardFree={() => store.requestFocusEnd()}
          />
        )}
        <Actions>{props.actions}</Actions>
      </Row>
    </CompactToolbar>
  );
});

/**
 * The shortcut is only handed to the button here; what adding does is up to the caller's onAdd.
 */
function ComposerAddButton({ onClick }: { onClick(): void }) {
  return (
    <RoundButton label={t`Add`} shortcut="mod+@" onClick={onClick}>
      <PlusIcon size={18} />
    </RoundButton>
  );
}
