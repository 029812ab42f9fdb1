/*
 * Picks the folder around the open skill and loads its file view on demand, or shows a note when
 * the content has no container.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { fsNodeKey, splitFsPath } from "#shared/runtime/files/drive/node-keys.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

const SkillFolderView = onDemand(async () => {
  // Started but not awaited yet, so that the module loads while the tree opens.
  const view = import("./skill-folder-view.tsx");
  // Has to finish before the view renders, since that takes the drive tree as present.
  await runtime.drive.openTree();
  return (await view).SkillFolderView;
});

const Note = styled.p`
  margin: 0;
  padding: ${spacing.sm}px ${spacing.lg}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

/** What lies beside the open SKILL.md. */
export const SkillFiles = observer(function SkillFiles({ content }: { content: FileContent }) {
  const { containerId, filePath } = content;
  if (!containerId) return <Note>{t`Open a skill to browse its files`}</Note>;
  const place = { containerId, path: splitFsPath(filePath).dirPath };
  // A new folder means a new mount, because the view builds its folder model just once.
  const key = fsNodeKey(containerId, place.path);
  return <SkillFolderView key={key} place={place} filePath={filePath} />;
});
