/*
 * Renders a chip with the channel's icon and label whose click opens the channel, or nothing for a
 * thread without a channel chip.
 */
import { observer } from "mobx-react-lite";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { messagingProviderIcons } from "../../components/icon/messaging-provider-icons.ts";
import { ChipButton, ChipFrame } from "./chip.tsx";

/** Leads to the chat app in which the thread is held. */
export const ChannelBadge = observer(function ChannelBadge({ store }: { store: Thread }) {
  const { chip } = store.channel;
  if (!chip) return null;
  // Each provider needs an entry in the map, since the result is rendered as a component.
  const Icon = messagingProviderIcons[chip.provider];
  return (
    <ChipFrame>
      <ChipButton
        icon={<Icon size={15} />}
        label={chip.label}
        onClick={() => store.channel.open()}
      />
    </ChipFrame>
  );
});
