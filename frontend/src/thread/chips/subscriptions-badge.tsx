/*
 * Shows a chip with the number of things the thread watches, and opens a panel that lists them.
 * The rows come from the thread's subscriptions, and whether the panel is open from its display,
 * whose active id is compared with the one used here. Pressing a row opens its target through the
 * panes' navigation.
 */
import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { EyeIcon } from "@phosphor-icons/react/Eye";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ThreadSubscription } from "#shared/runtime/conversation/thread/operations/thread-subscriptions.ts";
import { threadTabConfig } from "#shared/runtime/conversation/thread/tab/thread-tab-config.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { ChipButton, ChipFrame, ChipPanel } from "./chip.tsx";

/**
 * It has to differ from the ids of other panels, or both would open together.
 */
const panelId = "subscriptions";

const Row = styled.div`
  display: flex;
  height: 34px;
  padding: 0 12px;

  & + & {
    border-top: 1px solid var(--border);
  }

  button {
    font-weight: 400;
  }
`;

/** The child threads and terminals whose end the thread waits for. */
export const SubscriptionsBadge = observer(function SubscriptionsBadge({
  store,
}: {
  store: Thread;
}) {
  const { display } = store;
  const { rows } = store.subscriptions;
  const count = rows.length;
  if (count === 0) return null;
  const label = t`Watching ${count}`;
  const isOpen = display.activePanel === panelId;
  const toggle = () => display.togglePanel(panelId);
  return (
    <>
      <ChipFrame>
        <ChipButton
          icon={<EyeIcon size={14} />}
          label={label}
          aria-expanded={isOpen}
          onClick={toggle}
        />
      </ChipFrame>
      {isOpen && (
        <ChipPanel label={label} onClose={toggle}>
          {rows.map((row) => (
            <SubscriptionRow key={row.id} row={row} store={store} />
          ))}
        </ChipPanel>
      )}
    </>
  );
});

function SubscriptionRow({ row, store }: { row: ThreadSubscription; store: Thread }) {
  const { navigation } = store.runtime.panes;
  // The event tells the two kinds apart: whatever isn't a finished thread is treated as a
  // terminal, in the icon, the fallback label and the way it opens.
  const isThread = row.event === "thread.finished";
  const open = () => {
    if (isThread) navigation.openResource({ config: threadTabConfig(row.target_id) });
    else navigation.openBackgroundResource(row.target_id);
  };
  // A label that is missing, empty or only spaces falls back to the name of the kind, so the test
  // can't be for null alone.
  return (
    <Row>
      <ChipButton
        icon={isThread ? <ChatCircleIcon size={15} /> : <TerminalWindowIcon size={15} />}
        label={row.label?.trim() || (isThread ? t`Child thread` : t`Terminal`)}
        onClick={open}
      />
    </Row>
  );
}
