import { t } from "@lingui/core/macro";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { observer } from "mobx-react-lite";
import { type RefObject, useState } from "react";
import styled from "styled-components";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { cardMenuAction, type MenuAction } from "#shared/runtime/computers/panel/card-menu.ts";
import { OutlineButton } from "../../../components/button/button.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../../components/menu/options-menu.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import { rowMenu, rowMenus } from "../row-parts.tsx";

const Row = styled.div`
  display: flex;
  flex: none;
  gap: ${spacing.field}px;
`;

/** The menu offers the same. */
const LifecycleButton = styled(OutlineButton)`
  @container (width <= 360px) {
    display: none;
  }
`;

interface CardControlsProps {
  card: ComputerCard;
  menuButton: RefObject<HTMLButtonElement | null>;
  onRename(): void;
}

/** The button that wakes or stops a computer, and the menu with all else. What can't be undone is asked first. */
export const CardControls = observer(function CardControls({
  card,
  menuButton,
  onRename,
}: CardControlsProps) {
  useFocusNeighbor(menuButton, rowMenus);
  const [question, setQuestion] = useState<Extract<MenuAction, { kind: "confirm" }> | null>(null);
  const choose = (actionId: string) => {
    const chosen = cardMenuAction(card, actionId);
    if (chosen.kind === "confirm") setQuestion(chosen);
    else if (chosen.kind === "rename") onRename();
    else void chosen.run();
  };
  const confirm = ({ run }: { run(): Promise<void> }) => {
    setQuestion(null);
    void run();
  };

  const { lifecycleAction } = card;
  return (
    <Row>
      {lifecycleAction && (
        <LifecycleButton
          // What it does changes under the keyboard, which should stay here.
          aria-disabled={lifecycleAction.disabled}
          left={
            lifecycleAction.id === "stop" ? (
              <StopIcon size={12} weight="fill" />
            ) : (
              <PlayIcon size={12} weight="fill" />
            )
          }
          onClick={() => lifecycleAction.disabled || choose(lifecycleAction.id)}
        >
          {lifecycleAction.label}
        </LifecycleButton>
      )}
      <OptionsMenu ref={menuButton} {...rowMenu} $variant="plain" label={t`More`} width={190}>
        {card.cardMenuActions.map(({ id, label, disabled, destructive }) => (
          <BrowserMenuItem
            key={id}
            disabled={disabled}
            danger={destructive}
            onSelect={() => choose(id)}
          >
            {label}
          </BrowserMenuItem>
        ))}
      </OptionsMenu>
      {question && (
        <ConfirmPrompt
          danger={question.danger}
          title={question.copy.title}
          description={question.copy.message}
          confirmLabel={question.copy.confirmLabel}
          confirmMatch={question.confirmMatch}
          onConfirm={() => confirm(question)}
          onCancel={() => setQuestion(null)}
        />
      )}
    </Row>
  );
});
