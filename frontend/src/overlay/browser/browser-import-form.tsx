import { plural, t } from "@lingui/core/macro";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { dataTypeTexts } from "#shared/runtime/browser/import/data-type-texts.ts";
import {
  type BrowserImportDataType,
  browserImportDataTypes,
} from "#shared/types/browser-import.ts";
import { Button } from "../../components/button/button.tsx";
import { FieldLabel } from "../../components/form/field-parts.tsx";
import { FormError } from "../../components/form/form-error.tsx";
import { Toggle } from "../../components/form/switches.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { Card } from "../../components/page/card.ts";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../components/page/list-row.tsx";
import { Select } from "../../components/select/select.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { TypedInput } from "../typed-input.tsx";
import type { BrowserImportProps } from "./browser-import.tsx";

const Fields = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.xl}px;
`;

const TypeRow = styled.label`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.xl}px;

  & + & {
    border-top: 1px solid var(--border);
  }
`;

const Detail = styled(ListRowSubtitle)`
  font-size: ${fontSizes.small}px;
`;

/** A reason is read to its end. */
const Reason = styled.span`
  color: var(--error);
  white-space: normal;
`;

const ChosenFile = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  font-size: ${fontSizes.body}px;

  span {
    flex: 1;
    min-width: 0;
    ${oneLine}
  }
`;

const Note = styled.p`
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
`;

export function BrowserImportForm(props: BrowserImportProps) {
  const { browserOptions, phase, previewTotal, profileOptions, selectedBrowserId, onAction } =
    props;
  const error = phase === "error" ? props.error : null;
  return (
    <Fields inert={phase === "importing"}>
      <DialogText>
        {t`Choose a browser to import bookmarks, history, passwords, and other data into Tovane.`}
      </DialogText>
      <FieldLabel label={t`Browser`}>
        <Select
          aria-label={t`Browser`}
          placeholder={t`Select a browser`}
          value={selectedBrowserId ?? ""}
          options={browserOptions}
          onChange={(value) => onAction({ type: "select-browser", value })}
        />
      </FieldLabel>
      {profileOptions.length > 1 && (
        <FieldLabel label={t`Profile`}>
          <Select
            aria-label={t`Profile`}
            placeholder={t`Select a profile`}
            value={props.selectedProfile ?? ""}
            options={profileOptions}
            onChange={(value) => onAction({ type: "select-profile", value })}
          />
        </FieldLabel>
      )}
      {selectedBrowserId && <DataTypes {...props} />}
      {props.showMasterPw && (
        <FieldLabel label={t`Firefox master password`}>
          <TypedInput
            type="password"
            autoComplete="off"
            placeholder={t`Leave empty if none set`}
            value={props.masterPassword ?? ""}
            onType={(value) => onAction({ type: "set-master-password", value })}
          />
        </FieldLabel>
      )}
      {props.showCsvPicker && <PasswordsFile {...props} />}
      {previewTotal > 0 && (
        <Note role="status">
          {plural(previewTotal, {
            one: "# item ready to import",
            other: "# items ready to import",
          })}
        </Note>
      )}
      <FormError text={error} />
    </Fields>
  );
}

function DataTypes({ enabledDataTypes, onAction, ...found }: BrowserImportProps) {
  return (
    <Card>
      {browserImportDataTypes.map((type) => (
        <TypeRow key={type}>
          <ListRowText>
            <ListRowTitle>{translate(dataTypeTexts[type].title)}</ListRowTitle>
            <Detail>
              <TypeDetail type={type} {...found} />
            </Detail>
            {type === "passwords" && found.sharedWith && <Note>{found.sharedWith}</Note>}
          </ListRowText>
          <Toggle
            aria-label={translate(dataTypeTexts[type].title)}
            checked={enabledDataTypes.includes(type)}
            onChange={() => onAction({ type: "toggle-data-type", value: type })}
          />
        </TypeRow>
      ))}
    </Card>
  );
}

interface TypeDetailProps extends Pick<BrowserImportProps, "previewCounts" | "previewFailures"> {
  type: BrowserImportDataType;
}

function TypeDetail({ type, previewCounts, previewFailures }: TypeDetailProps) {
  const count = previewCounts[type];
  const found = count === undefined ? null : plural(count, { other: "# found" });
  const failure = previewFailures[type];
  if (!failure) return found ?? translate(dataTypeTexts[type].description);
  return (
    <>
      {count ? <div>{found}</div> : null}
      <Reason>{failure}</Reason>
    </>
  );
}

function PasswordsFile({ passwordsCsvPath, onAction }: BrowserImportProps) {
  const fileName = passwordsCsvPath?.slice(passwordsCsvPath.lastIndexOf("/") + 1);
  return (
    <FieldLabel label={t`Passwords CSV`}>
      <ChosenFile>
        <span>{fileName || t`No file selected`}</span>
        <Button onClick={() => onAction({ type: "choose-csv" })}>{t`Choose file`}</Button>
      </ChosenFile>
      <Note>{t`Safari → Passwords → Export… → save the CSV, then select it here.`}</Note>
    </FieldLabel>
  );
}
