/*
 * Builds the list of sections from which the strip and the sidebar draw their navigation. An entry
 * joins what navigation needs, such as id, label, icon and keywords, with either one component or
 * a list of children that bring their own. The list is made anew on each call, because its texts
 * are translated at that moment. Two parts depend on flags of the runtime: the browser group and
 * the search words for the screen reader.
 */
import { t } from "@lingui/core/macro";
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { DesktopTowerIcon } from "@phosphor-icons/react/DesktopTower";
import { GearSixIcon } from "@phosphor-icons/react/GearSix";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { HardDrivesIcon } from "@phosphor-icons/react/HardDrives";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { UserCircleIcon } from "@phosphor-icons/react/UserCircle";
import { UsersIcon } from "@phosphor-icons/react/Users";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import type { ComponentType, ReactNode } from "react";
import type { SettingsEntry } from "#shared/runtime/control/settings/settings-navigation.ts";
import { keywordsOf } from "#shared/runtime/workspace/palette/keywords.ts";
import { runtime } from "../../runtime.ts";
import { AiLimitsSection } from "./ai-safety/ai-limits-section.tsx";
import { ToolPoliciesSection } from "./ai-safety/tool-policies-section.tsx";
import { ApiKeysSection } from "./api-keys/api-keys-section.tsx";
import { AdblockSettings } from "./browser/adblock-settings.tsx";
import { BrowserHistorySettings } from "./browser/browser-history-settings.tsx";
import { BrowserImportSettings } from "./browser/browser-import-settings.tsx";
import { DefaultBrowserSettings } from "./browser/default-browser-settings.tsx";
import { PasswordAutofillSettings } from "./browser/password-autofill-settings.tsx";
import { BrowsersSection } from "./browsers/browsers-section.tsx";
import { ComputersSection } from "./computers/computers-section.tsx";
import { DatabasesSection } from "./databases/databases-section.tsx";
import { MembersSection } from "./members/members-section.tsx";
import { ProfileSection } from "./profile/profile-section.tsx";
import { DangerZoneSection } from "./space/danger-zone-section.tsx";
import { SpaceGeneralSection } from "./space/space-general-section.tsx";
import { StoragesSection } from "./storages/storages-section.tsx";
import { UpdatesSection } from "./updates/updates-section.tsx";

/** The view of one section, which draws its own title. It is built anew when another space opens. */
export interface SectionView {
  /**
   * Rows and chips hand this to onChoose and compare it with the active section, so it has to be
   * unique across sections, groups and children together. Note that "browser" and "browsers" are
   * two different entries.
   */
  id: string;
  /**
   * Already translated when the list is built, so a list that is kept over a change of language
   * still has the old texts.
   */
  label: string;
  /**
   * The component itself and not an element, so building the list mounts nothing. The type asks
   * for no props, so a view has to find its data by itself, as those of the space do through
   * runtime.
   */
  Component: ComponentType;
}

/**
 * Extends SettingsEntry, so that a section can be passed as it is to navigation.matches.
 */
interface SectionBasics extends SettingsEntry {
  /**
   * Given without a size, so it follows the font size of the place where it is drawn. The strip
   * and the sidebar can therefore show the same element in different sizes.
   */
  icon: ReactNode;
}

interface SingleSection extends SectionBasics, SectionView {
  /**
   * Declared as absent, so that a check of section.children tells the two kinds apart and narrows
   * the type as well. SettingsSidebar chooses between a group and a single row in this way.
   */
  children?: undefined;
}

/**
 * Declares no Component for itself: what can be drawn is in its children.
 */
export interface SectionGroup extends SectionBasics {
  /** Stands under the group's title. */
  description?: string;
  /**
   * In the order of the rows. The sidebar draws the corner of the tree lines at the last one, so
   * the order also decides where the line ends.
   */
  children: readonly SectionView[];
}

/**
 * An entry has either a Component or children. Code that handles a section should check children
 * first, since only then does the type offer Component.
 */
export type SettingsSection = SingleSection | SectionGroup;

/** All that the settings show, in this order. The texts are in the language of the moment. */
export function settingsSections(): readonly SettingsSection[] {
  // Stands apart from the list, so that one condition below can put it in or leave it out. Its
  // keywords, like those of the other entries, are a single message, so a translation can hold
  // more or fewer words than the source text.
  const browser: SettingsSection = {
    id: "browser",
    label: t`Browser`,
    icon: <GlobeIcon />,
    keywords: keywordsOf(
      t`history, browser, visited, websites, clear, browsing, adblock, ads, trackers, import, passwords, autofill, logins`,
    ),
    children: [
      { id: "default-browser", label: t`Default browser`, Component: DefaultBrowserSettings },
      { id: "password-autofill", label: t`Auto fill`, Component: PasswordAutofillSettings },
      { id: "adblock", label: t`Ad blocker`, Component: AdblockSettings },
      { id: "browser-history", label: t`History`, Component: BrowserHistorySettings },
      { id: "browser-import", label: t`Import data`, Component: BrowserImportSettings },
    ],
  };
  // Without canBrowse the spread adds an empty array, and storages are followed directly by the
  // API keys. The words for the screen reader hang on canControlLocalComputer, the same flag that
  // shows this switch in SpaceGeneralSection. Keep the two conditions alike, or a search leads to
  // a page without the setting.
  return [
    {
      id: "profile",
      label: t`My profile`,
      icon: <UserCircleIcon />,
      keywords: keywordsOf(t`account, email, user, picture, log out, logout`),
      Component: ProfileSection,
    },
    {
      id: "general",
      label: t`General`,
      icon: <GearSixIcon />,
      keywords: [
        ...keywordsOf(t`name, logo, delete, space, theme, light, dark, system, color`),
        ...(runtime.canControlLocalComputer ? keywordsOf(t`screen reader, accessibility`) : []),
      ],
      Component: SpaceGeneralSection,
    },
    {
      id: "members",
      label: t`Members`,
      icon: <UsersIcon />,
      keywords: keywordsOf(t`member, invite, team, role, admin, access, people`),
      Component: MembersSection,
    },
    {
      id: "computers",
      label: t`Computers`,
      icon: <DesktopTowerIcon />,
      keywords: keywordsOf(
        t`sandbox, linux, computer, desktop, virtual, machine, device, terminal, shell, pty`,
      ),
      Component: ComputersSection,
    },
    {
      id: "browsers",
      label: t`Browsers`,
      icon: <BrowsersIcon />,
      keywords: keywordsOf(
        t`browser, browsers, profile, session, tab, live view, stealth, proxy, web`,
      ),
      Component: BrowsersSection,
    },
    {
      id: "databases",
      label: t`Databases`,
      icon: <DatabaseIcon />,
      keywords: keywordsOf(t`database, data, db, neon, postgres`),
      Component: DatabasesSection,
    },
    {
      id: "storages",
      label: t`Storages`,
      icon: <HardDrivesIcon />,
      keywords: keywordsOf(t`storage, s3, tigris, bucket, files, upload, object`),
      Component: StoragesSection,
    },
    ...(runtime.canBrowse ? [browser] : []),
    {
      id: "api-keys",
      label: t`API keys`,
      icon: <KeyIcon />,
      keywords: keywordsOf(t`api, key, keys, token, integration, process`),
      Component: ApiKeysSection,
    },
    {
      id: "ai-safety",
      label: t`AI safety`,
      icon: <ShieldCheckIcon />,
      keywords: keywordsOf(
        t`safety, security, tools, approval, trust, permission, terminal, shell, browser, policy, limits, file path`,
      ),
      description: t`You don't have to configure all of this yourself - just ask the AI to help you set things up.`,
      children: [
        { id: "ai-tool-policies", label: t`Tool policies`, Component: ToolPoliciesSection },
        { id: "ai-limits", label: t`Limits`, Component: AiLimitsSection },
      ],
    },
    {
      id: "updates",
      label: t`Updates`,
      icon: <ArrowsClockwiseIcon />,
      keywords: keywordsOf(t`update, version, release, download, relaunch, restart, ota`),
      Component: UpdatesSection,
    },
    {
      id: "danger",
      label: t`Danger zone`,
      icon: <WarningIcon />,
      keywords: keywordsOf(t`delete, destroy, remove, danger`),
      Component: DangerZoneSection,
    },
  ];
}
