import { plural, t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { EyeIcon } from "@phosphor-icons/react/Eye";
import { FileHtmlIcon } from "@phosphor-icons/react/FileHtml";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { LockOpenIcon } from "@phosphor-icons/react/LockOpen";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { type FilePreview, previewsOf } from "#shared/runtime/files/previews/file-previews.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { openLink } from "../../components/links/open-link.ts";
import { PreviewFrame } from "../../components/preview-frame/preview-frame.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { runtime } from "../../runtime.ts";

const Line = styled.div`
  display: flex;
  align-items: center;
  gap: 6px;
`;

const Header = styled(Line)`
  padding: 4px 4px 4px 12px;
  border-bottom: 1px solid var(--border);
  color: var(--text-secondary);
  font-size: 13px;
`;

const Label = styled.span`
  ${oneLine}
  flex: 1;
`;

const Bar = styled.div`
  padding: 6px 12px;
  border-bottom: 1px solid var(--border);
  color: var(--text-secondary);
  font-size: 12px;
`;

const Mismatch = styled(Line)`
  color: var(--warning);
  font-size: 11px;
`;

const Fields = styled(Line)`
  flex-wrap: wrap;
`;

const FieldChip = styled.button`
  display: flex;
  align-items: center;
  gap: 4px;
  padding: 2px 6px;
  border: 1px solid var(--border);
  border-radius: 6px;
  background: none;
  color: inherit;
  font: 11px / 1.5 var(--font-mono);

  &[aria-pressed="true"] {
    border-color: var(--warning);
    background: ${tint("--warning", 0.08)};
    color: var(--warning);
  }
`;

/** A document of the drive. It runs as soon as its message shows, so it reaches nothing but the files around it. */
export function HtmlPreview({ preview }: { preview: FilePreview }) {
  const { uri, path, src = "", height, pages, fields } = preview;
  const store = previewsOf(runtime);
  const [refused, setRefused] = useState({ src: "", isBeside: false });
  const openTitle = t`Open in tab`;
  return (
    <>
      <Header data-chrome="" onClick={() => openLink(uri)}>
        <FileHtmlIcon size={14} weight="fill" />
        <Label>{path.split("/").findLast(Boolean) ?? path}</Label>
        <IconButton $variant="plain" $size="sm" title={openTitle} aria-label={openTitle}>
          <ArrowSquareOutIcon size={15} />
        </IconButton>
      </Header>
      {fields.length > 0 && <FormPrivacyBar uri={uri} fields={fields} />}
      {src && refused.src === src && (
        <Bar data-chrome="">
          {refused.isBeside
            ? t`This page wants to read the files beside it. Open it in a tab to see all of it.`
            : t`This page also uses other sites. Open it in a tab to see all of it.`}
        </Bar>
      )}
      <PreviewFrame
        isClosed
        onRefused={(isBeside) => setRefused({ src, isBeside })}
        src={src}
        title={t`Preview: ${path}`}
        initialHeight={height}
        initialPages={pages}
        onHeight={(...size) => store.setPreviewHeight(uri, ...size)}
        uri={uri}
        onFail={() => store.setPreviewLost(uri)}
        onRetry={() => void store.refreshPreviewSrc(uri)}
      />
    </>
  );
}

const FormPrivacyBar = observer(function FormPrivacyBar({
  uri,
  fields,
}: Pick<FilePreview, "uri" | "fields">) {
  const store = previewsOf(runtime);
  const count = store.getSecretCount(uri);
  return (
    <Bar data-chrome="">
      <Line>
        <EyeIcon size={14} weight="bold" />
        <Label>
          {count > 0
            ? plural(count, { one: "# field marked private", other: "# fields marked private" })
            : t`All fields marked public`}
        </Label>
        {store.getHasMismatch(uri) && (
          <Mismatch>
            <WarningIcon size={12} weight="fill" />
            {t`Password field not marked secret`}
          </Mismatch>
        )}
      </Line>
      <Fields>
        {fields
          // The buttons of a radio group share their name.
          .filter(({ name }, index) => fields.findIndex((field) => field.name === name) === index)
          .map(({ name, isSecret }) => (
            <FieldChip
              key={name}
              type="button"
              aria-pressed={isSecret}
              onClick={() => store.setFieldClassification(uri, name, !isSecret)}
            >
              {isSecret ? <LockIcon size={11} weight="bold" /> : <LockOpenIcon size={11} />}
              {name}
            </FieldChip>
          ))}
      </Fields>
    </Bar>
  );
});
