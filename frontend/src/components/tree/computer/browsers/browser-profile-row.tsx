/*
 * Shows one browser profile of a computer as a tree row, with its settings, sessions and a row for
 * a new session beneath it. The provider decides which of these exist, and a profile with nothing
 * beneath it becomes a plain row. Whether the rows below are drawn depends on an expansion key
 * kept in the computer settings store. State and menus come from the browsers object, so the rows
 * here mainly turn it into tree items and work out which sibling is last.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import type { BrowserRequest } from "#shared/runtime/computers/browsers/browser-actions.ts";
import {
  browserControlLabel,
  browserProxyOf,
  wantsVerification,
} from "#shared/runtime/computers/browsers/browser-profile.ts";
import {
  browserProvider,
  builtInBrowser,
  cloudBrowser,
} from "#shared/runtime/computers/browsers/browser-providers.ts";
import type { ComputerBrowsers } from "#shared/runtime/computers/browsers/computer-browsers.ts";
import { openBrowserSession } from "#shared/runtime/computers/browsers/new-session.ts";
import type { BrowserProfileRow as Profile } from "#shared/runtime/computers/list/computer-settings-store.ts";
import { runtime } from "../../../../runtime.ts";
import type { TreeItem } from "../../section/tree-item.ts";
import { TreeItemRow } from "../../section/tree-item-row.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";
import { BrowserSessionRow } from "./browser-session-row.tsx";
import { ExpandableRow, useLevelsBelow } from "./expandable-row.tsx";
import { useAskingActions } from "./use-asking-actions.tsx";

interface BrowserProfileRowProps {
  browsers: ComputerBrowsers;
  profile: Profile;
  isLast: boolean;
  /**
   * The levels above this row. Rows beneath it need the list from useLevelsBelow instead.
   */
  lineLevels: readonly boolean[];
}

export const BrowserProfileRow = observer(function BrowserProfileRow({
  browsers,
  profile,
  isLast,
  lineLevels,
}: BrowserProfileRowProps) {
  const { id, name, provider } = profile;
  const { canCreateSession, label } = browserProvider(provider);
  const isBuiltIn = provider === builtInBrowser;
  // While this is true the row is disabled and its sublabel gives way to the disconnecting text.
  const isDisconnecting = browsers.menus.isDisconnecting(profile);
  const sessions = browsers.sessionsOf(profile);
  const { actions, question } = useAskingActions(browsers.menus.profile(profile));
  // The label falls through empty strings as well as missing values: first the profile's name,
  // then the provider's label, then the raw provider id.
  const item: TreeItem = {
    id,
    icon: <GlobeIcon size={14} />,
    label: name || label || provider,
    sublabel: profileDetail(profile, isDisconnecting),
    tooltip: providerDescription(provider),
    disabled: isDisconnecting,
    actions,
  };
  const place = { isLast, lineLevelsPrefix: lineLevels };
  // A hook, so it has to run before the early return below; otherwise the number of hooks would
  // change when the first session appears.
  const below = useLevelsBelow(lineLevels, isLast);

  // Nothing could unfold here: no setting rows, no sessions and no row for a new one. The built-in
  // browser always has its settings, so it never takes this branch.
  if (!isBuiltIn && !canCreateSession && sessions.length === 0) {
    return <TreeItemRow {...place} item={item} />;
  }
  // The row that toggles and the check that draws the children must use the same key. The prefix
  // keeps it apart from the keys of sessions.
  const expansionKey = `browser-profile:${id}`;
  // Exactly one child may be last, or the tree lines end too early or too late. With two sessions
  // and canCreateSession true, both sessions get false and the new-session row closes the list;
  // with it false, the session at index 1 does. The settings close it only when neither follows.
  return (
    <>
      <ExpandableRow {...place} item={item} expansionKey={expansionKey} />
      {question}
      {runtime.computerSettings.isTreeExpanded(expansionKey, false) && (
        <>
          {isBuiltIn && (
            <SettingRows
              browsers={browsers}
              profile={profile}
              isLast={sessions.length === 0 && !canCreateSession}
              lineLevels={below}
            />
          )}
          {sessions.map((session, index) => (
            <BrowserSessionRow
              key={session.id}
              browsers={browsers}
              profile={profile}
              session={session}
              isLast={!canCreateSession && index === sessions.length - 1}
              lineLevels={below}
            />
          ))}
          {canCreateSession && (
            <NewSessionRow browsers={browsers} profile={profile} lineLevels={below} />
          )}
        </>
      )}
    </>
  );
});

/** How the built-in browser reaches the web, and who solves the challenges that pages show. */
const SettingRows = observer(function SettingRows({
  browsers,
  profile,
  isLast,
  lineLevels,
}: BrowserProfileRowProps) {
  const { menus, panel } = browsers;
  const { canRetry, country, isDesired, statusLabel } = browserProxyOf(profile);
  // The active dot needs a proxy that is desired and has nothing to retry. A country "de" is
  // appended to the status as "· DE".
  const proxy: TreeItem = {
    id: "proxy",
    icon: computerTreeIcon(isDesired && !canRetry ? "active-dot" : "status-dot"),
    label: t`Managed proxy`,
    sublabel: `· ${country ? `${statusLabel} · ${country.toUpperCase()}` : statusLabel}`,
    actions: menus.proxy(profile),
  };
  const isAvailable = panel.actions.browsers.isVerificationAvailable;
  // A profile may want verification while the panel reports it unavailable. It then counts as off
  // for the icon, and the sublabel reads "Unavailable", not "Off".
  const isOn = isAvailable && wantsVerification(profile);
  const onOrOff = isOn ? t`On` : t`Off`;
  const verification: TreeItem = {
    id: "verification",
    icon: computerTreeIcon(isOn ? "active-dot" : "status-dot"),
    label: t`Automatic verification`,
    sublabel: `· ${isAvailable ? onOrOff : t`Unavailable`}`,
    tooltip: t`Challenge host and widget parameters go to the solver. Form values, cookies, screenshots, and page contents do not.`,
    actions: menus.verification(profile),
  };
  // The proxy row is never last because verification follows it; the caller's isLast therefore
  // belongs to the second row.
  return (
    <>
      <TreeItemRow item={proxy} isLast={false} lineLevelsPrefix={lineLevels} />
      <TreeItemRow item={verification} isLast={isLast} lineLevelsPrefix={lineLevels} />
    </>
  );
});

/**
 * Leaves isLast out of its props, as it is drawn after the sessions and closes the list.
 */
const NewSessionRow = observer(function NewSessionRow({
  browsers,
  profile,
  lineLevels,
}: Omit<BrowserProfileRowProps, "isLast">) {
  const { computerId, panel } = browsers;
  // Asked by computer, not by profile, so a request begun from one profile also shows in the
  // new-session rows of the computer's other profiles.
  const request = panel.actions.browsers.requestOn(computerId);
  const item = newSessionItem(request, () => void openBrowserSession(panel, computerId, profile));
  return <TreeItemRow item={item} isLast lineLevelsPrefix={lineLevels} />;
});

/** It stays the same row while the computer is asked, and so keeps the keyboard. */
export function newSessionItem(request: BrowserRequest | null, onClick: () => void): TreeItem {
  // Any pending request disables the row, but only "session" shows it as loading. Another request
  // leaves the label "New session" in place, and null makes the row clickable.
  const isCreating = request === "session";
  return {
    id: "new",
    icon: computerTreeIcon("plus"),
    label: isCreating ? t`Creating session…` : t`New session`,
    loading: isCreating,
    disabled: request !== null,
    onClick,
  };
}

function profileDetail(profile: Profile, isDisconnecting: boolean): string | undefined {
  if (isDisconnecting) return t`· Disconnecting…`;
  const isBuiltIn = profile.provider === builtInBrowser;
  // The built-in browser reports the state of its proxy, other providers who or what controls the
  // profile, as browserControlLabel words it.
  const detail = isBuiltIn ? browserProxyOf(profile).statusLabel : browserControlLabel(profile);
  // Without a detail the sublabel is left out, so no bare "·" remains.
  return detail ? `· ${detail}` : undefined;
}

/**
 * Providers other than these two get no tooltip.
 */
function providerDescription(provider: string): string | undefined {
  if (provider === builtInBrowser) return t`Built-in browser for AI web tasks`;
  return provider === cloudBrowser ? t`Cloud browser for AI automation` : undefined;
}
