/*
 * Pairs the keys of messaging providers with icon components, not elements, so whoever draws one
 * chooses its size and colour.
 */
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { SlackLogoIcon } from "@phosphor-icons/react/SlackLogo";
import { TelegramLogoIcon } from "@phosphor-icons/react/TelegramLogo";
import { WhatsappLogoIcon } from "@phosphor-icons/react/WhatsappLogo";

export const messagingProviderIcons = {
  slack: SlackLogoIcon,
  telegram: TelegramLogoIcon,
  imessage: ChatCircleIcon,
  whatsapp: WhatsappLogoIcon,
};
