/*
 * Shows the tab of one agent, from its head down to its automations and access, with a bar for
 * saving below. AgentTabView has the tab open an AgentPage and chooses between nothing, a notice
 * and the profile. The parts under it read and change that one page object, so the form, the
 * instructions and the bar agree on whether an edit is under way. Typed values go straight to the
 * page object, and the bar saves or discards them there.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { AgentPage } from "#shared/runtime/conversation/agents/agent-page.ts";
import type { AgentTab } from "#shared/runtime/conversation/agents/agent-tab.ts";
import { hasInteractivePanel } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { FieldError } from "../../components/form/field-parts.tsx";
import { AgentProfileForm } from "../../components/forms/agent-profile-form.tsx";
import { InfoRow } from "../../components/page/info.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { AccessCard } from "./access-card.tsx";
import { AgentHead } from "./agent-head.tsx";
import { ChannelButtons } from "./channel-buttons.tsx";
import { RowCard } from "./row-card.ts";
import { ScheduledCard } from "./scheduled-card.tsx";

/**
 * Keeps the content centred and at most 720px wide, with at least 24px on each side. In a page
 * 1000px wide it gives 500 - 360 = 140px; at 700px the second value would be -10px, so 24px holds.
 * The scrolled content and the save bar both use it, which lines up their edges.
 */
const sideSpace = "max(24px, 50% - 360px)";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

/**
 * It scrolls rather than squeezes its cards: the zero minimum height lets it be smaller than what
 * it holds, and its children may not shrink.
 */
const Content = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: ${spacing.xl}px;
  min-height: 0;
  padding: 40px ${sideSpace};
  overflow: auto;
  outline: none;

  > * {
    flex: none;
  }
`;

const Notice = styled.p`
  margin: auto;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

const FormCard = styled(RowCard)`
  padding: ${spacing.xl}px;
`;

const SaveBar = styled.div`
  display: flex;
  flex: none;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px ${sideSpace};
  border-top: 1px solid var(--border);
`;

interface PageProps {
  page: AgentPage;
}

export const AgentTabView = observer(function AgentTabView({ tab }: { tab: AgentTab }) {
  // A layout effect, so the page is asked for before the browser paints. What open returns goes to
  // React as the cleanup, which runs before another tab is opened or when the view goes.
  useLayoutEffect(() => tab.open(AgentPage), [tab]);
  const { page } = tab;
  // A space has its assistant at least: without one, the agents are still to be read.
  if (!page || runtime.agents.rows.length === 0) return null;
  if (!page.agent) return <Notice>{t`This agent was deleted.`}</Notice>;
  return <AgentProfile page={page} tabId={tab.id} />;
});

interface AgentProfileProps extends PageProps {
  tabId: string;
}

const AgentProfile = observer(function AgentProfile({ page, tabId }: AgentProfileProps) {
  const content = useRef<HTMLDivElement>(null);
  const editButton = useRef<HTMLButtonElement>(null);
  const { isEditing } = page;
  const { panes } = runtime;

  useTabKeyboard(tabId, panes.isTabShown(tabId) && panes.isActivePaneTab(tabId), () => {
    // The press that makes this the active pane may have opened a menu.
    if (hasInteractivePanel()) return;
    // Focus that is already within the content, say in a field of the form, stays where it is.
    const focused = document.activeElement;
    // A dialog may have opened together with the page.
    if (focused?.closest("[role=dialog]") || content.current?.contains(focused)) return;
    // The div can be focused by script because of its tabIndex of -1, which also keeps it from
    // being a stop for the Tab key. With the focus here, the arrow keys scroll the page.
    content.current?.focus();
  });

  // There is a cleanup only for a render with isEditing true, so it runs when the edit ends. By
  // then the head has drawn the Edit button again and its ref is filled. If the whole profile goes
  // instead, the ref is empty and nothing is focused. Focus that the user has put elsewhere is
  // left alone.
  useEffect(() => {
    if (!isEditing) return;
    // The button that has ended it is gone, and the keyboard with it.
    return () => {
      if (isFocusNowhere()) editButton.current?.focus();
    };
  }, [isEditing]);

  return (
    <Page data-allow-shell-tab-focus="true">
      <Content ref={content} tabIndex={-1}>
        <AgentHead page={page} editButton={editButton} />
        <ChannelButtons channels={page.channels} />
        {isEditing ? <ProfileForm page={page} /> : <Instructions page={page} />}
        <ScheduledCard page={page} />
        <AccessCard page={page} />
        {isEditing && page.agent?.kind === "custom" && (
          <RowCard>
            <InfoRow danger onClick={() => runtime.agents.deletion.request(page.agentId)}>
              {t`Delete agent`}
            </InfoRow>
          </RowCard>
        )}
      </Content>
      <Answers page={page} />
    </Page>
  );
});

/**
 * Draws nothing while the page has no values. The fields hold no copy: a change goes through
 * setField and comes back by way of page.values.
 */
const ProfileForm = observer(function ProfileForm({ page }: PageProps) {
  return (
    page.values && (
      <FormCard>
        <AgentProfileForm
          autoFocusName
          values={page.values}
          busy={page.isSaving}
          hasFixedDescription={page.agent?.kind === "space_assistant"}
          onChange={(field, value) => page.setField(field, value)}
        />
      </FormCard>
    )
  );
});

/**
 * The placeholder stands for empty instructions as well as for missing values. A click on the row
 * starts the same edit as the button in the head.
 */
const Instructions = observer(function Instructions({ page }: PageProps) {
  return (
    <RowCard>
      <InfoRow label={t`Instructions`} onClick={() => page.startEditing()}>
        {page.values?.instructions || t`No instructions added yet.`}
      </InfoRow>
    </RowCard>
  );
});

/** Below the page, so that an error is seen wherever the page is scrolled. */
const Answers = observer(function Answers({ page }: PageProps) {
  const { error, isDirty, isEditing, isSaving } = page;
  // Unsaved values keep the buttons in place even when isEditing is false. An error without a form
  // still brings up the bar, but with no buttons in it.
  const hasForm = isDirty || isEditing;
  if (!hasForm && !error) return null;
  return (
    <SaveBar>
      {error && <FieldError role="alert">{error}</FieldError>}
      {hasForm && (
        <>
          <Button disabled={isSaving} onClick={() => page.discard()}>
            {isDirty ? t`Discard` : t`Cancel`}
          </Button>
          <PrimaryButton
            disabled={!page.canSave}
            loading={isSaving && t`Saving…`}
            onClick={() => void page.save()}
          >
            {t`Save`}
          </PrimaryButton>
        </>
      )}
    </SaveBar>
  );
});
