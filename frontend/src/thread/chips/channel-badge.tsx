import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { SlackLogoIcon } from "@phosphor-icons/react/SlackLogo";
import { TelegramLogoIcon } from "@phosphor-icons/react/TelegramLogo";
import { WhatsappLogoIcon } from "@phosphor-icons/react/WhatsappLogo";
import { observer } from "mobx-react-lite";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { ChipButton, ChipFrame } from "./chip.tsx";

const providerIcons = {
  slack: SlackLogoIcon,
  telegram: TelegramLogoIcon,
  imessage: ChatCircleIcon,
  whatsapp: WhatsappLogoIcon,
};

/** Leads to the chat app in which the thread is held. */
export const ChannelBadge = observer(function ChannelBadge({ store }: { store: Thread }) {
  const { chip } = store.channel;
  if (!chip) return null;
  const Icon = providerIcons[chip.provider];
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
