import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { NewTabStore } from "#shared/runtime/tabs/new-tab-store.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { ComposerActionButtons } from "../../composer/actions/composer-action-buttons.tsx";
import { ChatInput } from "../../composer/chat-input.tsx";
import { LandingIntro } from "../../composer/landing/landing-intro.tsx";
import { runtime } from "../../runtime.ts";

const Form = styled.form`
  position: relative;
  width: min(700px, 100% - ${2 * spacing.xl}px);
  margin: auto;
`;

/** A new conversation; so far only its composer. */
export const NewTabView = observer(function NewTabView({ tab }: { tab: NewTabStore }) {
  const { input, hasContent } = tab;
  const submit = () => void tab.executeSubmit();
  return (
    <Form
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      {!hasContent && <LandingIntro />}
      <ChatInput
        store={input}
        autoFocus
        placeholder={input.hasFiles ? input.inputPlaceholder : t`Build, ask, or navigate`}
        onSubmit={submit}
        onCancelMode={() => hasContent || runtime.panes.chat.discardDraft()}
        actions={<ComposerActionButtons ownerId={tab.id} input={input} hasContent={hasContent} />}
      />
    </Form>
  );
});
