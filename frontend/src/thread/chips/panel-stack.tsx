import { observer } from "mobx-react-lite";
import { useDeferredValue } from "react";
import styled from "styled-components";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { ChannelBadge } from "./channel-badge.tsx";
import { FileEditsBadge } from "./file-edits-badge.tsx";
import { PlanBadge } from "./plan-badge.tsx";
import { SubscriptionsBadge } from "./subscriptions-badge.tsx";

const Stack = styled.div`
  display: flex;
  flex: none;
  flex-wrap: wrap-reverse;
  gap: ${spacing.md}px;

  &:empty {
    display: none;
  }
`;

/** The chips above the composer. They wrap upwards, and the panel of the open one lies above them all. */
export const PanelStack = observer(function PanelStack({ store }: { store: Thread }) {
  // Hundreds of changed files take a while to count, and nobody sees them before the messages.
  const isDue = useDeferredValue(true, false) || store.display.contentLoad.threadSurfaceVisible;
  if (!isDue) return null;
  return (
    <Stack>
      <PlanBadge store={store} />
      <SubscriptionsBadge store={store} />
      <FileEditsBadge store={store} />
      <ChannelBadge store={store} />
    </Stack>
  );
});
