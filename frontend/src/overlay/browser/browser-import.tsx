import { plural, t } from "@lingui/core/macro";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import styled from "styled-components";
import type {
  BrowserImportAction,
  BrowserImportPanelProps,
} from "#shared/types/browser-import-panel.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { DialogFooter } from "../dialogs/dialog-buttons.ts";
import { PrivateContent } from "../vault/vault-form.tsx";
import { BrowserImportForm } from "./browser-import-form.tsx";
import { BrowserImportResults } from "./browser-import-results.tsx";

const Notice = styled.div`
  display: grid;
  justify-items: center;
  gap: ${spacing.lg}px;
  padding: 40px 0;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  text-align: center;
  overflow-wrap: anywhere;

  > svg {
    color: var(--error);
  }
`;

export interface BrowserImportProps extends BrowserImportPanelProps {
  onAction(action: BrowserImportAction): void;
}

/** Asks what shall come over from another browser, and tells what has come. */
export function BrowserImport(props: BrowserImportProps) {
  const send = (type: "close" | "detect") => () => props.onAction({ type });
  return (
    <PrivateContent>
      <ModalHeader title={t`Import browser data`} onClose={send("close")} />
      <ModalBody>
        <Body {...props} />
      </ModalBody>
      <Footer {...props} />
    </PrivateContent>
  );
}

function Body(props: BrowserImportProps) {
  const { browserOptions, error, phase, onAction } = props;
  if (browserOptions.length === 0 && phase === "error") {
    return (
      <Notice role="alert">
        <WarningCircleIcon size={24} />
        {error}
        <Button onClick={() => onAction({ type: "detect" })}>{t`Retry`}</Button>
      </Notice>
    );
  }
  if (browserOptions.length === 0) {
    return (
      <Notice role="status">
        <Spinner size={20} />
        {t`Detecting installed browsers...`}
      </Notice>
    );
  }
  return phase === "done" ? <BrowserImportResults {...props} /> : <BrowserImportForm {...props} />;
}

function Footer({ canImport, canScan, phase, previewTotal, onAction }: BrowserImportProps) {
  const send = (type: "close" | "scan" | "import" | "reset") => () => onAction({ type });
  if (phase === "done") {
    return (
      <DialogFooter>
        <Button onClick={send("reset")}>{t`Import another`}</Button>
        <PrimaryButton onClick={send("close")}>{t`Done`}</PrimaryButton>
      </DialogFooter>
    );
  }
  if (phase === "importing") {
    return (
      <DialogFooter>
        <PrimaryButton loading={t`Importing...`} />
      </DialogFooter>
    );
  }
  return (
    <DialogFooter>
      <Button onClick={send("close")}>{t`Cancel`}</Button>
      <Button
        loading={phase === "detecting" && t`Scanning...`}
        disabled={!canScan}
        onClick={send("scan")}
      >
        {t`Scan`}
      </Button>
      {canImport && (
        <PrimaryButton onClick={send("import")}>
          {plural(previewTotal, { one: "Import # item", other: "Import # items" })}
        </PrimaryButton>
      )}
    </DialogFooter>
  );
}
