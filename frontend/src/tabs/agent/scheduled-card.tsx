/*
 * Lists the automations of one agent in a card, under a row that starts a new one. They come from
 * a panel that the runtime holds: ScheduledCard asks for it while it is missing, Automations takes
 * this agent's share of it, and the menu of a row calls back into it. A deletion takes two steps:
 * the menu requests it, and a prompt then confirms or cancels it. The first row also receives the
 * focus that a vanishing row would lose.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type RefObject, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { AutomationPanel } from "#shared/runtime/control/automations/automation-panel.ts";
import type { ListedAutomation } from "#shared/runtime/control/automations/listed-automation.ts";
import type { AgentPage } from "#shared/runtime/conversation/agents/agent-page.ts";
import { passFocusOn } from "#shared/runtime/ground/page/focus.ts";
import { OutlineButton } from "../../components/button/button.tsx";
import { ShowMoreList } from "../../components/form/show-more-list.tsx";
import { BrowserMenuItem, BrowserMenuSeparator } from "../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../components/menu/options-menu.tsx";
import { nowByTheMinute } from "../../components/minute-clock.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { InfoRow } from "../../components/page/info.tsx";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { useLoadUntilThere } from "../../components/use-load-until-there.ts";
import { runtime } from "../../runtime.ts";
import { RowCard } from "./row-card.ts";

/** More are drawn only when the user asks for them. */
const shownAtFirst = 20;

const Status = styled.div`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

export const ScheduledCard = observer(function ScheduledCard({ page }: { page: AgentPage }) {
  const { automations } = runtime;
  const { panel } = automations;
  const firstRow = useRef<HTMLDivElement>(null);
  useLoadUntilThere(!panel, async () => {
    // A failure is swallowed here, so that it doesn't end as an unhandled rejection. Until there
    // is a panel, the card has its first row and nothing else.
    await automations.openPanel().catch(() => {});
  });
  return (
    <RowCard>
      <InfoRow ref={firstRow} label={t`Scheduled`} onClick={() => void page.newAutomation()}>
        {t`New automation`}
      </InfoRow>
      {panel && <Automations panel={panel} agentId={page.agentId} firstRow={firstRow} />}
    </RowCard>
  );
});

interface AutomationsProps {
  panel: AutomationPanel;
  agentId: string;
  /** Has the keyboard after a row that is gone. */
  firstRow: RefObject<HTMLElement | null>;
}

const Automations = observer(function Automations(props: AutomationsProps) {
  const { panel, agentId, firstRow } = props;
  const automations = panel.ofAgent(agentId);
  // The target belongs to the panel and not to this card, so it may be an automation of another
  // agent. The prompt is drawn only if this agent's list has it, which keeps it out of cards that
  // it doesn't concern. Objects are compared by identity here: a copy with the same id would not
  // match.
  const { deleteTarget } = panel;
  return (
    <>
      <ShowMoreList cap={shownAtFirst}>
        {automations.map((automation) => (
          <AutomationRow key={automation.id} {...{ automation, panel, firstRow }} />
        ))}
      </ShowMoreList>
      {deleteTarget && automations.includes(deleteTarget) && (
        <ConfirmPrompt
          danger
          title={t`Delete automation`}
          description={t`Delete "${{ name: deleteTarget.name }}"? This automation will stop running immediately. This cannot be undone.`}
          confirmLabel={t`Delete`}
          onConfirm={() => void panel.confirmDelete()}
          onCancel={() => panel.cancelDelete()}
        />
      )}
    </>
  );
});

interface AutomationRowProps extends Pick<AutomationsProps, "panel" | "firstRow"> {
  automation: ListedAutomation;
}

const AutomationRow = observer(function AutomationRow(props: AutomationRowProps) {
  const { automation, panel, firstRow } = props;
  const options = useRef<HTMLButtonElement>(null);
  // It has to be a layout effect: its cleanup runs while the removed row is still in the document,
  // so the button can still be the active element. After the removal the browser would have
  // dropped the focus, and the check below would fail.
  useLayoutEffect(() => {
    // Kept in a constant because the cleanup compares this very element, whatever the ref holds by
    // then.
    const button = options.current;
    if (!button) return;
    // Reads the ref when it is called, so it does nothing if the first row has gone as well.
    const leave = () => firstRow.current?.focus();
    passFocusOn(button, leave);
    return () => {
      if (document.activeElement === button) leave();
    };
  }, [firstRow]);
  const { id, isAbandoned, isAsking, isEnabled, name, scheduleLabel } = automation;
  // Shared by a click on the row and by the menu. An automation that has no row to edit makes both
  // do nothing.
  const edit = () => automation.row && panel.editor.openEdit(automation.row);
  return (
    <InfoRow
      label={scheduleLabel}
      onClick={edit}
      trailing={
        <>
          {isAsking && (
            <OutlineButton onClick={() => void panel.openQuestion(automation)}>
              {t`Show question`}
            </OutlineButton>
          )}
          <OptionsMenu ref={options} $variant="plain" label={t`Automation options`}>
            {isAbandoned && (
              <BrowserMenuItem onSelect={() => void panel.takeOver(automation)}>
                {t`Take over automation`}
              </BrowserMenuItem>
            )}
            {isEnabled ? (
              <BrowserMenuItem onSelect={() => void panel.disable(automation)}>
                {t`Disable automation`}
              </BrowserMenuItem>
            ) : (
              <BrowserMenuItem onSelect={() => void panel.enable(automation)}>
                {t`Enable automation`}
              </BrowserMenuItem>
            )}
            <BrowserMenuItem onSelect={edit}>{t`Edit automation`}</BrowserMenuItem>
            <BrowserMenuSeparator />
            <BrowserMenuItem danger onSelect={() => panel.requestDelete(id)}>
              {t`Delete automation`}
            </BrowserMenuItem>
          </OptionsMenu>
        </>
      }
    >
      {name}
      <Status>{automation.statusLabel(nowByTheMinute())}</Status>
    </InfoRow>
  );
});
