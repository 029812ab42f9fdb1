/*
 * Draws the sharing panel of an app: a toggle for public access, and the address with one button
 * beside it. What it shows comes from props, except that the slug passes through useTypedText on
 * its way to the field. Each change goes out through onAction as an AppShareAction, and nothing is
 * saved here: progress and errors are read from props such as publicAccessSaving, urlAction and
 * slugError.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import styled from "styled-components";
import type {
  AppShareAction,
  AppShareProps,
} from "#shared/runtime/apps/app-tab/live/share-panel.ts";
import { typedAppSlug } from "#shared/url/app-slug.ts";
import { BlueButton } from "../../components/button/button.tsx";
import { FieldError } from "../../components/form/field-parts.tsx";
import { Toggle } from "../../components/form/switches.tsx";
import { UrlField } from "../../components/form/url-field.tsx";
import { CardIcon } from "../../components/page/card.ts";
import { PageDescription, SectionHeading } from "../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { useTypedText } from "../account-gate/use-typed-text.ts";
import type { PanelContentProps } from "../panel-content.ts";

/**
 * The window keeps 12px free on either side: in one 400px wide, the panel is at most 376px.
 */
const Column = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;
  width: 560px;
  max-width: calc(100vw - 24px);
  padding: ${spacing.xl}px;
`;

const AccessRow = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
`;

const AccessIcon = styled(CardIcon)`
  margin: 0;
`;

/**
 * Without the zero min-width, a long unbroken word in the description could push the toggle out of
 * the row.
 */
const AccessTexts = styled.div`
  flex: 1;
  min-width: 0;
`;

const AccessLabel = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
`;

/** The button keeps its width whatever it says, so that the address stays where it is. */
const AddressRow = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr) 104px;
  gap: ${spacing.md}px;
`;

/** Who may open an app, and its address. */
export function AppShare(props: AppShareProps & PanelContentProps) {
  // urlAction decides what the button is. "copy" gives the copy icon and sends "copy-link"; other
  // values give the check icon and send "save-slug". While it is "saving", the label is also
  // passed as the loading text.
  const { accessLabel, isPublic, slugError, urlAction, urlActionLabel } = props;
  const send = (action: AppShareAction) => props.onAction(action);
  // Typing only sends "set-slug". Saving is a separate step, "save-slug", sent when the field is
  // submitted or by the button.
  const [slug, typeSlug] = useTypedText(props.urlValue, (value) =>
    send({ type: "set-slug", value }),
  );
  return (
    <Column>
      <SectionHeading>{props.title}</SectionHeading>
      <AccessRow>
        <AccessIcon>
          <GlobeIcon size={16} />
        </AccessIcon>
        <AccessTexts>
          <AccessLabel>{accessLabel}</AccessLabel>
          <PageDescription>{props.accessDescription}</PageDescription>
        </AccessTexts>
        <Toggle
          aria-label={accessLabel}
          checked={isPublic}
          disabled={!props.canChangePublicAccess || props.publicAccessSaving}
          onChange={() => send({ type: "set-public", value: !isPublic })}
        />
      </AccessRow>
      <AddressRow>
        <UrlField
          label={props.urlLabel}
          prefix={props.urlPrefix}
          value={slug}
          suffix={props.urlSuffix}
          editable={props.urlEditable}
          format={typedAppSlug}
          onChange={typeSlug}
          onSubmit={() => send({ type: "save-slug" })}
        />
        <BlueButton
          $size="lg"
          fullWidth
          loading={urlAction === "saving" && urlActionLabel}
          left={urlAction === "copy" ? <CopyIcon /> : <CheckIcon />}
          onClick={() => send({ type: urlAction === "copy" ? "copy-link" : "save-slug" })}
        >
          {urlActionLabel}
        </BlueButton>
      </AddressRow>
      {slugError && <FieldError role="alert">{slugError}</FieldError>}
    </Column>
  );
}
