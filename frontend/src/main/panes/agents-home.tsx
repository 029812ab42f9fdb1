import { t } from "@lingui/core/macro";
import { ArrowLeftIcon } from "@phosphor-icons/react/ArrowLeft";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { Button, PlainButton } from "../../components/button/button.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../components/page/list-row.tsx";
import {
  PageDescription,
  PageHeader,
  PageTitle,
  SectionHeading,
} from "../../components/page/page-text.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

const Page = styled.div`
  display: flex;
  flex-direction: column;
  gap: 28px;
  padding: ${spacing.xl}px max(24px, 50% - 380px) 48px;
  overflow: auto;
`;

const Section = styled.section`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
`;

const Line = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
`;

const AgentRow = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px;
  border: 1px solid var(--border);
  background: transparent;
  text-align: start;
  ${smoothCorners("var(--radius-lg)")}

  &:hover {
    background: var(--bg-hover);
  }
`;

export const AgentsHome = observer(function AgentsHome() {
  const { agents, customize, panes } = runtime;
  return (
    <Page data-allow-shell-tab-focus="true">
      <Line>
        <PlainButton left={<ArrowLeftIcon />} onClick={() => panes.chat.closeHome()}>
          {t`Back to chat`}
        </PlainButton>
      </Line>
      <PageHeader>
        <PageTitle>{t`Your agents`}</PageTitle>
        <PageDescription>{t`Create an agent, add it to a channel, and connect the tools it needs.`}</PageDescription>
      </PageHeader>
      <Section>
        <Line>
          <SectionHeading>{t`Agents`}</SectionHeading>
          <Button left={<PlusIcon />} onClick={() => agents.openCreate()}>{t`New agent`}</Button>
        </Line>
        {agents.customAgents.map((agent) => (
          <AgentRow
            key={agent.id}
            type="button"
            onClick={() => agents.openProfileFullWidth(agent.id)}
          >
            <Avatar {...agent} size={40} />
            <ListRowText>
              <ListRowTitle>{agent.name}</ListRowTitle>
              <ListRowSubtitle>{agent.description || t`Set up channels and tools`}</ListRowSubtitle>
            </ListRowText>
          </AgentRow>
        ))}
        {agents.customAgents.length === 0 && (
          <PageDescription>{t`Create your first agent to get started.`}</PageDescription>
        )}
      </Section>
      <Section>
        <Line>
          <SectionHeading>{t`Integrations`}</SectionHeading>
          <Button onClick={() => customize.open()}>{t`Manage integrations`}</Button>
        </Line>
        <PageDescription>{t`Connect services your agents can use.`}</PageDescription>
      </Section>
    </Page>
  );
});
