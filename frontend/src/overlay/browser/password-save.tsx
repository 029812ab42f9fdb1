/*
 * Asks whether to save or update a login and turns each button press into a PasswordSaveAction for
 * onAction. The mode decides the label of the main button and the action it sends, and "Never" is
 * offered only when saving. If there is more than one target, a list lets the user choose among
 * them; the choice is kept outside and comes back as selectedTargetId. The buttons are disabled
 * while useIsUnread holds or a save is running. The panel reports its size whenever that changes.
 */
import { t } from "@lingui/core/macro";
import { CircleIcon } from "@phosphor-icons/react/Circle";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { RadioButtonIcon } from "@phosphor-icons/react/RadioButton";
import { useEffect, useEffectEvent, useRef } from "react";
import styled from "styled-components";
import type { AutofillSaveProps } from "#shared/runtime/browser/passwords/save-prompt.ts";
import { Button, PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { useIsUnread } from "../../components/button/use-second-click-guard.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { CardIcon } from "../../components/page/card.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";
import type { WidgetContentProps } from "../panel-content.ts";
import { PanelTitle } from "./panel-texts.ts";

/**
 * "save" and "update" are also the values of mode, which lets the main button send the mode itself
 * as the action type.
 */
export type PasswordSaveAction =
  | { type: "save" | "update" | "dismiss" | "never" }
  | { type: "select-save-target"; id: string | null };

/**
 * The column may shrink to 0, so a long name is kept within the panel's width instead of
 * stretching the grid.
 */
const Panel = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
  box-sizing: border-box;
  width: 100%;
  padding: ${spacing.xl}px;
  border: 1px solid var(--border-strong);
  border-radius: var(--radius-lg);
  background: ${raised("--popover-bg")};
  color: var(--text-primary);
`;

const Login = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
`;

const KeyTile = styled(CardIcon)`
  margin: 0;
`;

const Texts = styled.span`
  display: block;
  min-width: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;

  > * {
    display: block;
    ${oneLine}
  }
`;

/**
 * The doubled selector outweighs the one-line rule that Texts sets for its children. With a single
 * one, the two would weigh the same and the order of the style sheets would decide.
 */
const Title = styled(PanelTitle)`
  /* It names the site, at its end. */
  && {
    overflow-wrap: anywhere;
    white-space: normal;
  }
`;

/** Of many logins, the half of one that shows says that there are more. */
const Targets = styled.div`
  max-height: 200px;
  overflow-y: auto;
`;

/**
 * The hover fill is limited to enabled buttons, so a disabled target does not look as if it could
 * be pressed.
 */
const Target = styled.button.attrs({ type: "button" })`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
  padding: ${spacing.md}px;
  border: 0;
  background: transparent;
  color: var(--text-secondary);
  text-align: left;
  ${smoothCorners("var(--radius-md)")}

  &:hover:enabled {
    background: var(--fill-hover);
  }

  &:disabled {
    opacity: 0.5;
  }

  &[aria-pressed="true"] svg {
    color: var(--blue);
  }

  svg {
    flex: none;
  }

  b {
    color: var(--text-primary);
    font-weight: 500;
  }
`;

const Note = styled.p`
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  overflow-wrap: anywhere;
`;

/**
 * Used as a ref callback: React calls it with the element when a target becomes the selected one,
 * and with null when it stops being so. It stands outside the component so that it remains the
 * same function; a new one on each render would scroll the list back each time.
 */
function showTarget(target: HTMLElement | null) {
  target?.scrollIntoView({ block: "nearest" });
}

/** Offers to keep a login that was typed into a web page. */
export function PasswordSave(props: AutofillSaveProps & WidgetContentProps) {
  const { mode, title, identifier, saveTargets, selectedTargetId, saving, error } = props;
  const panel = useRef<HTMLDivElement>(null);
  // Reads the latest props.onLayout, though the observer below is set up only once.
  const reportLayout = useEffectEvent(() => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = panel.current ?? {};
    props.onLayout({ width, height });
  });
  useEffect(() => {
    if (!panel.current) return;
    // An observer also fires once when it starts observing, so the first size needs no report of
    // its own. Later ones follow when, say, an error or a list of targets appears.
    const sizes = new ResizeObserver(() => reportLayout());
    sizes.observe(panel.current);
    return () => sizes.disconnect();
  }, []);
  // Narrows what can be sent, so the compiler checks each action against PasswordSaveAction.
  const send = (action: PasswordSaveAction) => props.onAction(action);
  const label = mode === "save" ? t`Save` : t`Update`;
  // It comes while somebody presses in the page below.
  const isClosed = useIsUnread() || saving;
  // In isClosed the hook must stay to the left of the "or". With saving first, a running save
  // would skip the call and break React's rule that hooks run in the same order on each render.
  return (
    <Panel ref={panel} role="dialog" aria-label={title} data-region="notices">
      <Login>
        <KeyTile>
          <KeyIcon size={16} weight="fill" />
        </KeyTile>
        <Texts role="alert">
          <Title>{title}</Title>
          {identifier && <span>{identifier}</span>}
        </Texts>
      </Login>
      {saveTargets.length > 1 && (
        <Targets>
          {saveTargets.map((target) => {
            // A selectedTargetId that matches no target leaves all of them unpressed.
            const isSelected = target.id === selectedTargetId;
            return (
              <Target
                key={target.id}
                ref={isSelected ? showTarget : undefined}
                aria-pressed={isSelected}
                disabled={isClosed}
                onClick={() => send({ type: "select-save-target", id: target.id })}
              >
                {isSelected ? (
                  <RadioButtonIcon size={16} weight="fill" />
                ) : (
                  <CircleIcon size={16} />
                )}
                <Texts>
                  <b>{target.label}</b>
                  {target.identifier && <span>{target.identifier}</span>}
                </Texts>
              </Target>
            );
          })}
        </Targets>
      )}
      {props.sharedWith && <Note>{props.sharedWith}</Note>}
      {error && <FieldError role="alert">{error}</FieldError>}
      <DialogButtons style={{ margin: 0 }}>
        {mode === "save" && (
          <PlainButton disabled={isClosed} onClick={() => send({ type: "never" })}>
            {t`Never`}
          </PlainButton>
        )}
        <Button disabled={isClosed} onClick={() => send({ type: "dismiss" })}>
          {t`Not now`}
        </Button>
        <PrimaryButton disabled={isClosed} onClick={() => send({ type: mode })}>
          {saving ? t`Saving` : label}
          {saving && <Spinner size={12} color="currentColor" />}
        </PrimaryButton>
      </DialogButtons>
    </Panel>
  );
}
