import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { observer } from "mobx-react-lite";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { onDemand } from "../../../components/on-demand.tsx";
import { runtime } from "../../../runtime.ts";
import { HeaderButton, SidebarHeader } from "../header/sidebar-header.tsx";

const DriveFiles = onDemand(async () => {
  const views = import("../../../drive/drive-files.tsx");
  await runtime.drive.openTree();
  return (await views).DriveFiles;
});

export const DriveTab = observer(function DriveTab() {
  const hasMenu = runtime.session.isLoggedInAsUser && runtime.space.currentSpaceId !== null;
  return (
    <>
      <SidebarHeader title={t`Drive`} action={hasMenu && <MoreMenu />} />
      <DriveFiles />
    </>
  );
});

function MoreMenu() {
  return (
    <BrowserDropdownMenu align="end" width={220}>
      <BrowserDropdownMenuTrigger>
        <HeaderButton label={t`More`}>
          <DotsThreeIcon size={18} weight="bold" />
        </HeaderButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem
          icon="magnifying-glass"
          shortcut="mod+shift+f"
          onSelect={() => runtime.actions.openFileSearch()}
        >
          {t`Search files`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
