/*
 * Shows a centred message in place of a view that could not be loaded, with wording chosen by the
 * remedy and, for one remedy, a button that reloads the page.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { type MissingCodeRemedy, missingCodeText } from "#shared/runtime/ground/page/fetch-code.ts";
import { bodyLineHeight, fontSizes, spacing } from "./tokens/sizes.ts";

/**
 * Grows to fill a flex parent, which centres the message in the view's place.
 */
const Note = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  padding: ${spacing.xl}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  text-align: center;
`;

const ReloadButton = styled.button`
  border: 0;
  background: none;
  color: var(--text-primary);
  text-decoration: underline;
`;

/** Stands in the place of a view whose code has not come. */
export function MissingCodeNote({ remedy }: { remedy: MissingCodeRemedy }) {
  // The status role has screen readers announce the note without moving the focus.
  return (
    <Note role="status" data-allow-shell-tab-focus="true">
      {missingCodeText(remedy)}
      {remedy === "reload" && (
        <ReloadButton type="button" onClick={() => location.reload()}>
          {t`Reload`}
        </ReloadButton>
      )}
    </Note>
  );
}
