/*
 * Draws the bar over a file, with its path on the left and its controls on the right. Which
 * controls appear follows from the state of the tab, its content and its plan, and the bar
 * observes them all. A view can replace the path, add controls of its own and, by passing
 * `onSave`, make saving possible. The menu at the end joins the actions of tab and plan into one
 * list and turns the chosen id back into a call.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import type { FilePlan } from "#shared/runtime/files/open-file/plans/file-plan.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { DropdownMenuTrigger } from "../../components/menu/native-menu-triggers.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FilePathBreadcrumb } from "./file-breadcrumb.tsx";
import { PlanControl, useFilePlan } from "./plan-control.tsx";
import { SourcePreviewToggle } from "./source-preview-toggle.tsx";

/**
 * `container-type` makes this bar the container whose width the breadcrumb asks for. Without it
 * the folders would not make room for the controls in a narrow pane.
 */
const Bar = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  height: 36px;
  padding: 0 ${spacing.md}px 0 ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
  container-type: inline-size;
`;

/**
 * The controls keep their width, so the path on the other side does all the shrinking, which
 * `min-width: 0` permits.
 */
const Side = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  min-width: 0;

  &:last-child {
    flex: none;
  }
`;

const ReadOnlyMark = styled.span`
  flex: none;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

interface FileHeaderProps {
  tab: FileTab;
  /** Given by views that can save. */
  onSave?(): void;
  /** Stands in place of the path of the file. */
  breadcrumb?: ReactNode;
  /** Further controls, in front of "Save". */
  actions?: ReactNode;
}

export const FileHeader = observer(function FileHeader(props: FileHeaderProps) {
  const { tab, onSave, actions } = props;
  const { content } = tab;
  // The path of the file is used only when the prop is undefined; a view that passes null leaves
  // the place empty.
  const { breadcrumb = <FilePathBreadcrumb content={content} /> } = props;
  const plan = useFilePlan(content);
  // The read-only mark waits until the content is loaded and a cause is known. "Save" needs three
  // things at once: a view that can save, content that may be written, and changes not yet saved.
  return (
    <Bar data-allow-shell-tab-focus="true">
      <Side>{breadcrumb}</Side>
      <Side>
        {content.isPreviewable && (
          <SourcePreviewToggle
            value={tab.editorMode}
            onChange={(mode) => tab.setEditorMode(mode)}
            previewLabel={t`Preview`}
          />
        )}
        {actions}
        {content.loadState === "loaded" && content.readOnlyCause && (
          <Tooltip content={t`This text isn't in UTF-8, so it can't be edited here`} side="bottom">
            <ReadOnlyMark>{t`Read-only`}</ReadOnlyMark>
          </Tooltip>
        )}
        {onSave && !content.readOnly && content.isDirty && (
          <Tooltip content={t`Save`} shortcut="mod+s" side="bottom">
            <PrimaryButton $size="sm" onClick={() => onSave()}>
              {t`Save`}
            </PrimaryButton>
          </Tooltip>
        )}
        {plan?.showPlanControl && <PlanControl plan={plan} />}
        <FileMenu tab={tab} plan={plan} />
      </Side>
    </Bar>
  );
});

interface FileMenuProps {
  tab: FileTab;
  plan: FilePlan | null;
}

const FileMenu = observer(function FileMenu({ tab, plan }: FileMenuProps) {
  const { content } = tab;
  // An id without a branch here does nothing when chosen, so a new menu action of the tab or the
  // plan needs one as well.
  const run = (id: string) => {
    if (id === "download") void content.download();
    else if (id === "export-pdf") content.exportToPdf();
    else if (id === "unlink-plan") plan?.unlinkFromThread();
  };
  // Actions of the tab come first, those of the plan after them; without a plan only the former
  // remain. An empty list leaves out the button, since it would open an empty menu.
  const actions = [...tab.menuActions, ...(plan?.menuActions ?? [])];
  if (actions.length === 0) return null;
  // `as const` keeps the type at the literal "item" instead of widening it to string.
  const items = actions.map((item) => ({ ...item, type: "item" as const }));
  return (
    <DropdownMenuTrigger items={items} onSelect={run} align="end">
      <IconButton $variant="plain" $size="sm" aria-label={t`File actions`} title={t`File actions`}>
        <DotsThreeIcon size={16} weight="bold" />
      </IconButton>
    </DropdownMenuTrigger>
  );
});
