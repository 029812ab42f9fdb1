/*
 * Takes a typed request and sends it, or switches to listening. The client's draft goes into
 * useTypedText, which is also given the way to send a draft back, so the text is held on both
 * sides. The input is handed to page.setField, and the page decides there whether it gets the
 * cursor.
 */
import { t } from "@lingui/core/macro";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import { useTypedText } from "../../overlay/account-gate/use-typed-text.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { SolidButton, surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";

const Form = styled.form`
  ${surface}
  display: flex;
  gap: 6px;
  align-items: center;
  width: 100%;
  min-height: 48px;
  padding: 0 8px 0 18px;
  border-radius: 24px;
  pointer-events: auto;
`;

/**
 * An input has a width of its own; without the zero minimum it would not shrink to make room for
 * the second button.
 */
const Field = styled.input`
  flex: 1;
  min-width: 0;
  height: 32px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  font-size: 15px;

  &::placeholder {
    color: var(--text-muted);
  }
`;

/**
 * While the field is empty the microphone is the solid button. Once there is text it turns plain,
 * and Send is the solid one.
 */
const RoundButton = styled(SolidButton)`
  border-radius: 16px;

  &[data-plain] {
    background: transparent;
    color: var(--text-secondary);
  }

  &[data-plain]:is(:hover, :focus-visible) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

export const AmbientComposer = observer(function AmbientComposer({ page }: { page: AmbientPage }) {
  const [text, type] = useTypedText(page.state.composerDraft, (text) =>
    page.send({ type: "composerDraft", text }),
  );

  // The trimmed text decides: "  hi " is sent as "hi", while spaces alone show no Send button and
  // Enter sends nothing.
  const request = text.trim();
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (!request) return;
    page.send({ type: "submit", text: request });
    // A second Enter would send it again.
    type("");
  };
  const label = t`Ask Tovane anything`;
  return (
    <Form
      ref={usePiece<HTMLFormElement>()}
      data-ambient-hit=""
      data-ambient-focus=""
      onSubmit={submit}
    >
      <Field
        ref={page.setField}
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        value={text}
        onChange={({ target }) => type(target.value)}
      />
      <RoundButton
        data-plain={request ? "" : undefined}
        aria-label={t`Talk to Tovane`}
        onClick={() => page.send({ type: "enterListen" })}
      >
        <MicrophoneIcon size={17} />
      </RoundButton>
      {request && (
        <RoundButton type="submit" aria-label={t`Send`}>
          <ArrowUpIcon size={16} weight="bold" />
        </RoundButton>
      )}
    </Form>
  );
});
