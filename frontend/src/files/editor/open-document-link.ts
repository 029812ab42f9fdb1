/*
 * Sorts a link by where it leads: to a file or folder beside the document, or anywhere else. Files
 * in a container open by their deep link, those on a computer as a tab of their own, and folders
 * of a container are revealed in the drive.
 */
import { t } from "@lingui/core/macro";
import { WEB_ORIGIN } from "#shared/build-settings/public-addresses.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import type { OpenOptions } from "#shared/runtime/workspace/panes/open-defaults.ts";
import { deepLinkUrl } from "#shared/url/build-deep-link.ts";
import { parseLinkTarget } from "#shared/url/deep-link.ts";
import { pathBeside } from "#shared/url/path-beside.ts";
import { openLink } from "../../components/links/open-link.ts";
import { runtime } from "../../runtime.ts";

/**
 * Follows a link of a document, and answers whether this page shows what it leads to. The document keeps its tab,
 * for the reader comes back.
 */
export function openDocumentLink(
  content: FileContent,
  href: string,
  options: OpenOptions,
): boolean {
  const { computerId, containerId, filePath, spaceId } = content;
  // Comes after the options, so a caller can't turn it off.
  const request = { ...options, keepPreview: true };
  const file = pathBeside(filePath, href);
  if (!file) {
    openLink(href, request);
    // Only an external link in a runtime that can't browse leads out of this page.
    return runtime.canBrowse || parseLinkTarget(href).type !== "external";
  }
  const { path, hash } = file;
  // A path that is empty or ends in a slash means a folder: "notes/" is revealed as "notes".
  if (containerId && /(^|\/)$/.test(path)) {
    content.revealInDrive(path.replace(/\/$/, ""));
  } else if (containerId) {
    openLink(deepLinkUrl.file(WEB_ORIGIN, containerId, path) + hash, request);
  } else if (computerId) {
    const config = { type: "file", spaceId, computerId, filePath: path } as const;
    const tab = runtime.panes.navigation.openResource({ ...request, config });
    tab.revealPart(`file:///${hash}`);
  } else {
    // With neither id there is no place in which to look for the path.
    runtime.toast.error(t`File not found`);
    return false;
  }
  return true;
}
