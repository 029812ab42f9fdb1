import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { spaceSettingsOf } from "#shared/runtime/spaces/space-settings.ts";
import { DangerButton } from "../../../components/button/button.tsx";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { CardBody, CardRow } from "../../../components/page/card.ts";
import { PageDescription } from "../../../components/page/page-text.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { Section } from "../section.tsx";

const Box = styled(CardRow)`
  flex-wrap: wrap;
  align-items: center;
  border-color: var(--error);
`;

const Heading = styled.h4`
  font-size: ${fontSizes.body}px;
  font-weight: 600;
`;

/** Deletes the open space. */
export const DangerZoneSection = observer(function DangerZoneSection() {
  const { currentSpace } = runtime.space;
  const [isAsking, setAsking] = useState(false);
  if (!currentSpace) {
    return <Section title={t`Danger zone`} description={t`Select a space from the sidebar.`} />;
  }
  const settings = spaceSettingsOf(runtime);
  const error = settings.errorOf("delete");
  const { id, name } = currentSpace;
  return (
    <Section title={t`Danger zone`} description={t`Irreversible actions. Proceed with caution.`}>
      <Box $variant="outline">
        <CardBody>
          <Heading>{t`Delete this space`}</Heading>
          <PageDescription>
            {t`Permanently delete "${name}" and all its data including apps, databases, and files.`}
          </PageDescription>
        </CardBody>
        <DangerButton onClick={() => setAsking(true)}>{t`Delete space`}</DangerButton>
      </Box>
      {error && <FieldError role="alert">{error}</FieldError>}
      {isAsking && (
        <ConfirmPrompt
          danger
          title={t`Delete space`}
          description={t`Permanently delete "${name}" and all its data? This action cannot be undone.`}
          confirmMatch={name}
          confirmLabel={t`Delete space`}
          onConfirm={() => void settings.deleteSpace(id)}
          onCancel={() => setAsking(false)}
        />
      )}
    </Section>
  );
});
