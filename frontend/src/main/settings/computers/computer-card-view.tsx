import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { Card, CardDivider } from "../../../components/page/card.ts";
import { cardPadding, spacing } from "../../../components/tokens/sizes.ts";
import { ActivityTreeSection } from "../../../components/tree/computer/activity-tree-section.tsx";
import { SetupTreeSection } from "../../../components/tree/computer/setup-tree-section.tsx";
import { CardControls } from "./card-controls.tsx";
import { ComputerBadge } from "./computer-badge.tsx";
import { ComputerName } from "./computer-name.tsx";
import { ComputerStatus } from "./computer-status.tsx";
import { ProvisioningNotice } from "./provisioning-notice.tsx";

const Frame = styled(Card)`
  container-type: inline-size;
  scroll-margin-bottom: ${spacing.xl}px;
`;

const Header = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${cardPadding};
`;

const Identity = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.lg}px;
  min-width: 0;

  &[data-unlinked] {
    opacity: 0.8;
  }
`;

const Texts = styled.div`
  flex: 1;
  min-width: 0;
`;

const Notice = styled.div`
  padding: ${cardPadding};
`;

/** The rows bring an inset of their own, with which their texts stand below the name. */
const Trees = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.sm}px;
  padding: ${spacing.md}px ${spacing.md}px ${spacing.lg}px;
`;

/** One computer: how it stands, what can be done with it, what it needs and what runs on it. */
export const ComputerCardView = observer(function ComputerCardView({
  card,
}: {
  card: ComputerCard;
}) {
  const { gateView, isUnlinked, label } = card;
  const [isRenaming, setRenaming] = useState(false);
  const menuButton = useRef<HTMLButtonElement>(null);
  const [newName, setNewName] = useNameUntilStored(label);

  const endRename = async (name: string | null, byKey: boolean) => {
    setRenaming(false);
    if (byKey) menuButton.current?.focus();
    if (!name) return;
    setNewName(name);
    const { lifecycle } = card.panel.actions;
    if (!(await lifecycle.renameComputer(card.id, name))) setNewName(null);
  };

  const hasSetup = card.showSection("setup");
  return (
    <Frame
      role="group"
      aria-label={label}
      data-computer-id={card.id}
      $variant={isUnlinked ? "outline" : "filled"}
    >
      <Header>
        <Identity data-unlinked={isUnlinked || undefined}>
          <ComputerBadge card={card} />
          <Texts>
            <ComputerName name={newName ?? label} isEditing={isRenaming} onEnd={endRename} />
            <ComputerStatus card={card} />
          </Texts>
        </Identity>
        <CardControls card={card} menuButton={menuButton} onRename={() => setRenaming(true)} />
      </Header>
      {gateView.kind !== "ready" && (
        <>
          <CardDivider />
          <Notice>
            <ProvisioningNotice gate={gateView} />
          </Notice>
        </>
      )}
      {(hasSetup || card.hasActivitySections) && (
        <>
          <CardDivider />
          <Trees>
            {hasSetup && <SetupTreeSection card={card} />}
            <ActivityTreeSection card={card} place="settings" />
          </Trees>
        </>
      )}
    </Frame>
  );
});

/** The name that was just given, until the computer's row has it. */
function useNameUntilStored(label: string) {
  const state = useState<string | null>(null);
  const setNewName = state[1];
  // biome-ignore lint/correctness/useExhaustiveDependencies: any other label is newer
  useEffect(() => setNewName(null), [label]);
  return state;
}
