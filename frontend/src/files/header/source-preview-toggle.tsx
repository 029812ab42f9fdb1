/*
 * Two buttons that show the current editor mode and ask for another, with the mode itself kept by
 * the caller.
 */
import { t } from "@lingui/core/macro";
import type { EditorMode } from "#shared/runtime/files/open-file/file-content.ts";
import { PlainButton } from "../../components/button/button.tsx";

interface SourcePreviewToggleProps {
  value: EditorMode;
  onChange(mode: EditorMode): void;
  previewLabel?: string;
}

export function SourcePreviewToggle(props: SourcePreviewToggleProps) {
  const { value, onChange, previewLabel = t`Editor` } = props;
  // Called as a plain function: a component defined in here would be a new type on each render and
  // remount its buttons.
  const choice = (mode: EditorMode, label: string) => (
    <PlainButton $size="sm" selected={value === mode} onClick={() => onChange(mode)}>
      {label}
    </PlainButton>
  );
  return (
    <>
      {choice("source", t({ message: "Source", context: "source code" }))}
      {choice("preview", previewLabel)}
    </>
  );
}
