/*
 * Draws the top of an agent's page: the avatar, the name, a description if there is one, and the
 * buttons to write to the agent or edit it. It keeps no state of its own: it observes the page
 * object, so the Edit button goes when an edit starts and comes back when it ends. The ref of that
 * button is handed in by the parent, which uses it to give the focus back after an edit.
 */
import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { observer } from "mobx-react-lite";
import type { RefObject } from "react";
import styled from "styled-components";
import type { AgentPage } from "#shared/runtime/conversation/agents/agent-page.ts";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { PageDescription } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";

const Head = styled.header`
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: ${spacing.md}px;
  text-align: center;
  overflow-wrap: anywhere;
`;

const Name = styled.h1`
  margin-top: ${spacing.md}px;
  font-size: 22px;
  font-weight: 600;
`;

const Buttons = styled.div`
  display: flex;
  gap: ${spacing.md}px;
  margin: ${spacing.md}px 0;
`;

interface AgentHeadProps {
  page: AgentPage;
  editButton: RefObject<HTMLButtonElement | null>;
}

export const AgentHead = observer(function AgentHead({ page, editButton }: AgentHeadProps) {
  const { agent } = page;
  // The parent shows a notice for a missing agent, yet an observer can redraw apart from its
  // parent, so the agent is checked here too before its fields are read.
  if (!agent) return null;
  const { avatarConfig, avatarUrl, description, name } = agent;
  return (
    <Head>
      <Avatar follow size={112} {...{ avatarConfig, avatarUrl, name }} />
      <Name>{name}</Name>
      {description && <PageDescription>{description}</PageDescription>}
      <Buttons>
        <PrimaryButton
          $size="xl"
          left={<ChatCircleIcon size={16} />}
          onClick={() => void page.message()}
        >
          {t({ message: "Message", context: "write to somebody" })}
        </PrimaryButton>
        {!page.isEditing && (
          <Button
            ref={editButton}
            $size="xl"
            left={<PencilSimpleIcon size={16} />}
            onClick={() => page.startEditing()}
          >
            {t`Edit`}
          </Button>
        )}
      </Buttons>
    </Head>
  );
});
