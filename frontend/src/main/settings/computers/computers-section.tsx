import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import type { ComputerPanel } from "#shared/runtime/computers/panel/computer-panel.ts";
import { IconButton } from "../../../components/button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { onDemand } from "../../../components/on-demand.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { InfoCallout } from "../../../components/page/info.tsx";
import { prefersStillness } from "../../../components/tokens/motion.ts";
import { runtime } from "../../../runtime.ts";
import { Section } from "../section.tsx";
import { AddRemotePrompt } from "./add-remote-prompt.tsx";
import { ComputerCardView } from "./computer-card-view.tsx";

/** The computers of the open space, a card each, and the ways to one more. */
export const ComputersSection = onDemand(
  async () => {
    const panel = await runtime.computerSettings.openPanel();
    return () => <Computers panel={panel} />;
  },
  undefined,
  ComputersFrame,
);

function ComputersFrame({ action, children }: { action?: ReactNode; children?: ReactNode }) {
  return (
    <Section
      title={t`Computers`}
      description={t`Computers connected to this space. Terminals run inside computers.`}
      action={action}
    >
      {children}
    </Section>
  );
}

const Computers = observer(function Computers({ panel }: { panel: ComputerPanel }) {
  const { cards, view } = panel;
  const [addedId, setAddedId] = useState<string | null>(null);

  // In the next space they would be about that one.
  useEffect(
    () => () => {
      view.setConfirmCreateOpen(false);
      view.setAddRemoteOpen(false);
    },
    [view],
  );

  // The row of a new computer comes a moment after the answer.
  const hasAdded = addedId !== null && cards.some(({ id }) => id === addedId);
  useEffect(() => {
    if (!hasAdded) return;
    const card = document.querySelector(`[data-computer-id="${CSS.escape(addedId)}"]`);
    const behavior = prefersStillness() ? "instant" : "smooth";
    card?.scrollIntoView({ behavior, block: "nearest" });
    setAddedId(null);
  }, [hasAdded, addedId]);

  return (
    <ComputersFrame action={<AddMenu panel={panel} />}>
      {cards.length === 0 && <InfoCallout>{t`This space doesn't have computers.`}</InfoCallout>}
      {cards.map((card) => (
        <ComputerCardView key={card.id} card={card} />
      ))}
      {view.isConfirmCreateOpen && (
        <ConfirmPrompt
          title={t`Create cloud computer`}
          description={t`This will start a new cloud computer. It may take a moment to become available.`}
          confirmLabel={t`Create`}
          onConfirm={() => void panel.actions.lifecycle.confirmCreateComputer()}
          onCancel={() => view.setConfirmCreateOpen(false)}
        />
      )}
      {view.isAddRemoteOpen && (
        <AddRemotePrompt
          lifecycle={panel.actions.lifecycle}
          onAdded={setAddedId}
          onClose={() => view.setAddRemoteOpen(false)}
        />
      )}
    </ComputersFrame>
  );
});

const AddMenu = observer(function AddMenu({ panel }: { panel: ComputerPanel }) {
  const { view } = panel;
  const { isCreatingComputer } = view;
  return (
    <BrowserDropdownMenu align="end" width={200}>
      <BrowserDropdownMenuTrigger>
        <IconButton aria-label={t`Add computer`} disabled={isCreatingComputer}>
          <PlusIcon size={14} />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem
          disabled={isCreatingComputer}
          onSelect={() => view.setConfirmCreateOpen(true)}
        >
          {isCreatingComputer ? t`Creating…` : t`Create cloud computer`}
        </BrowserMenuItem>
        <BrowserMenuItem onSelect={() => view.setAddRemoteOpen(true)}>
          {t`Add other computer`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
});
