import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { OutlineButton, PrimaryButton } from "../../components/button/button.tsx";
import { CardChrome, CardDescription, CardTitle } from "../../components/card/card-chrome.ts";
import { spacing } from "../../components/tokens/sizes.ts";

const Card = styled(CardChrome)`
  flex: none;
  margin: ${spacing.md}px 0 0;
`;

/** Whole, however long: what is not seen must not be taken over. */
const Message = styled(CardDescription)`
  max-height: 200px;
  overflow-y: auto;
  white-space: pre-wrap;
`;

const Buttons = styled.div`
  display: flex;
  justify-content: flex-end;
  gap: ${spacing.sm}px;
`;

/** What a link wants to have asked, until the user has taken it over or not. */
export const PromptProposal = observer(function PromptProposal({ tab }: { tab: NewTabStore }) {
  const { proposal } = tab;
  if (!proposal) return null;
  const title = t`A link proposes this message`;
  return (
    <Card role="group" aria-label={title}>
      <CardTitle>{title}</CardTitle>
      <Message>{proposal}</Message>
      <Buttons>
        <OutlineButton
          type="button"
          onClick={() => tab.dismissProposal()}
        >{t`Dismiss`}</OutlineButton>
        <PrimaryButton type="button" onClick={() => tab.takeProposal()}>
          {t`Use this text`}
        </PrimaryButton>
      </Buttons>
    </Card>
  );
});
