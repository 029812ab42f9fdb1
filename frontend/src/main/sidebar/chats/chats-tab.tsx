/*
 * Puts the header with its create menu above the list of chats. A new conversation is held with
 * the space's assistant, and a new agent is left to the agents' own dialog or page.
 */
import { t } from "@lingui/core/macro";
import { NotePencilIcon } from "@phosphor-icons/react/NotePencil";
import { hasLeftDraft } from "#shared/runtime/workspace/new-tab/left-draft.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { runtime } from "../../../runtime.ts";
import { HeaderButton, SidebarHeader } from "../header/sidebar-header.tsx";
import { ChatList } from "./chat-list.tsx";

export function ChatsTab() {
  return (
    <>
      <SidebarHeader title={t`Chats`} action={<CreateMenu />} />
      <ChatList />
    </>
  );
}

function CreateMenu() {
  return (
    <BrowserDropdownMenu align="end" width={190}>
      <BrowserDropdownMenuTrigger>
        <HeaderButton label={t`Create`}>
          <NotePencilIcon />
        </HeaderButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem icon="chat-circle" onSelect={startConversation}>
          {t`New conversation`}
        </BrowserMenuItem>
        <BrowserMenuItem icon="robot" onSelect={() => runtime.agents.openCreate()}>
          {t`New agent`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}

/**
 * Has three outcomes: nothing, if the login is refused or the space has no assistant; the new tab,
 * if a draft was left there; otherwise a freshly created conversation. The order matters, as the
 * draft is looked for only after the login has been settled.
 */
function startConversation() {
  const { agents, logger, panes, session, toast } = runtime;
  if (!session.requireAuth() || !agents.spaceAssistant) return;
  // No list has it, so its text would be out of reach.
  if (hasLeftDraft(runtime)) return void panes.chat.openNew();
  // Nobody waits for this promise, so its failure has to be caught here. The log keeps the error,
  // and the user sees only a general message.
  agents.createConversation(agents.spaceAssistant.id).catch((err) => {
    logger.warn("sidebar", "Failed to start a conversation", { err });
    toast.error(t`Something went wrong`);
  });
}
