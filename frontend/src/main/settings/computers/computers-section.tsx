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

/** It belongs to the open space, and goes with the section when another one opens. */
type AddDialog = "create" | "add-remote";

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
  const { cards } = panel;
  const { lifecycle } = panel.actions;
  const [dialog, setDialog] = useState<AddDialog | null>(null);
  const [addedId, setAddedId] = useState<string | null>(null);

  // The row of a new computer comes a moment after the answer.
  const hasAdded = addedId !== null && cards.some(({ id }) => id === addedId);
  useEffect(() => {
    if (!hasAdded) return;
    const card = document.querySelector(`[data-computer-id="${CSS.escape(addedId)}"]`);
    const behavior = prefersStillness() ? "instant" : "smooth";
    card?.scrollIntoView({ behavior, block: "nearest" });
    setAddedId(null);
  }, [hasAdded, addedId]);

  const create = () => {
    setDialog(null);
    void lifecycle.confirmCreateComputer();
  };

  return (
    <ComputersFrame action={<AddMenu panel={panel} onChoose={setDialog} />}>
      {cards.length === 0 && <InfoCallout>{t`This space doesn't have computers.`}</InfoCallout>}
      {cards.map((card) => (
        <ComputerCardView key={card.id} card={card} />
      ))}
      {dialog === "create" && (
        <ConfirmPrompt
          title={t`Create cloud computer`}
          description={t`This will start a new cloud computer. It may take a moment to become available.`}
          confirmLabel={t`Create`}
          onConfirm={create}
          onCancel={() => setDialog(null)}
        />
      )}
      {dialog === "add-remote" && (
        <AddRemotePrompt
          lifecycle={lifecycle}
          onAdded={setAddedId}
          onClose={() => setDialog(null)}
        />
      )}
    </ComputersFrame>
  );
});

interface AddMenuProps {
  panel: ComputerPanel;
  onChoose(dialog: AddDialog): void;
}

const AddMenu = observer(function AddMenu({ panel, onChoose }: AddMenuProps) {
  const { isCreatingComputer } = panel.view;
  return (
    <BrowserDropdownMenu align="end" width={200}>
      <BrowserDropdownMenuTrigger>
        <IconButton
          aria-label={t`Add computer`}
          // The keyboard comes back here from the dialog.
          aria-disabled={isCreatingComputer}
          onClick={(event) => isCreatingComputer && event.preventDefault()}
        >
          <PlusIcon size={14} />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem disabled={isCreatingComputer} onSelect={() => onChoose("create")}>
          {isCreatingComputer ? t`Creating…` : t`Create cloud computer`}
        </BrowserMenuItem>
        {runtime.computer.isRemoved && (
          <BrowserMenuItem onSelect={() => void runtime.computer.joinSpace()}>
            {t`Add this computer`}
          </BrowserMenuItem>
        )}
        <BrowserMenuItem onSelect={() => onChoose("add-remote")}>
          {t`Add other computer`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
});
