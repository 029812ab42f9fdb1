/*
 * Shows where a skill lies as a breadcrumb whose segments can be revealed in the drive. An app's
 * icon stands at the root if the location has one, otherwise a folder.
 */
import { t } from "@lingui/core/macro";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { observer } from "mobx-react-lite";
import { skillLocation } from "#shared/runtime/files/open-file/skills/skill-location.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { runtime } from "../../runtime.ts";
import { FileBreadcrumb } from "../header/file-breadcrumb.tsx";

/** Where the folder of a skill lies; beside the source text, where the file does. */
export const SkillLocationBreadcrumb = observer(function SkillLocationBreadcrumb(props: {
  tab: FileTab;
}) {
  const { content, editorMode } = props.tab;
  const location = skillLocation(content, runtime.drive.data);
  // A skill without a known location gets no breadcrumb at all.
  if (!location) return null;
  const { app, segments } = location;
  // The form leaves out the last segment: of three, the first two are shown. Source mode shows all
  // three.
  return (
    <FileBreadcrumb
      ariaLabel={t`Skill location`}
      segments={editorMode === "source" ? segments : segments.slice(0, -1)}
      onReveal={(path) => content.revealInDrive(path)}
      rootIcon={
        app ? (
          <AppIcon appId={app.id} appName={app.name} iconUrl={app.iconUrl} size={15} />
        ) : (
          <FolderIcon size={15} weight="fill" />
        )
      }
    />
  );
});
