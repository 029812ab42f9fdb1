/*
 * Draws the browser part of one computer's tree: a section heading and, in its body, either one
 * state row or the browser profiles followed by rows that connect a browser or start a session.
 * The outer component sets the heading, while the inner one reads the card and runs the effects.
 * Clicks go to `connectBrowser` and `openBrowserSession` with the panel and the computer's id. The
 * request pending on that computer decides which rows appear and whether the connect row is busy.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { browserProvider } from "#shared/runtime/computers/browsers/browser-providers.ts";
import {
  connectBrowser,
  openBrowserSession,
} from "#shared/runtime/computers/browsers/new-session.ts";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { runtime } from "../../../../runtime.ts";
import type { TreeItem } from "../../section/tree-item.ts";
import { TreeItemRow } from "../../section/tree-item-row.tsx";
import { TreeSection } from "../../section/tree-section.tsx";
import { computerTreeIcon } from "../computer-tree-icon.tsx";
import { BrowserProfileRow, newSessionItem } from "./browser-profile-row.tsx";

interface BrowsersTreeSectionProps {
  card: ComputerCard;
  lineLevels?: readonly boolean[];
}

/**
 * One shared array keeps its identity between renders; a literal as the default would be a new
 * prop every time and defeat the memo that `observer` puts around `Browsers`.
 */
const topLevel: readonly boolean[] = [];

/** The browsers that the agent can drive on one computer. */
export const BrowsersTreeSection = observer(function BrowsersTreeSection({
  card,
  lineLevels = topLevel,
}: BrowsersTreeSectionProps) {
  return (
    <TreeSection
      id={`browsers-${card.id}`}
      title={t`Browsers`}
      icon={<GlobeIcon size={12} />}
      tooltip={t`Web browsers connected for AI automation`}
      lineLevels={lineLevels}
    >
      <Browsers card={card} lineLevels={lineLevels} />
    </TreeSection>
  );
});

const Browsers = observer(function Browsers({
  card,
  lineLevels,
}: Required<BrowsersTreeSectionProps>) {
  const { browser: browsers, browserStateRow, id, panel } = card;
  const { actions } = panel;
  // `void` keeps the result of the call from reaching React as a cleanup function.
  useEffect(() => void actions.browsers.refreshVerificationAvailability(), [actions]);
  // Has to stay above the early return below, since hooks must run in the same order on every
  // render.
  const ownBrowsers = useOwnBrowsers();

  // A state row replaces the whole list, so nothing can be connected while it shows.
  if (browserStateRow) {
    const { kind, label } = browserStateRow;
    const item = { id: kind, label, loading: kind === "loading", disabled: true };
    return <TreeItemRow item={item} isLast lineLevelsPrefix={lineLevels} />;
  }
  const { profiles } = browsers;
  const request = actions.browsers.requestOn(id);
  const isConnected = profiles.some(({ provider }) => browserProvider(provider).canConnect);
  // A missing config counts as permission; an explicit false hides the connect row.
  const mayConnect = card.config?.browsers.canConnect ?? true;
  const plus = computerTreeIcon("plus");

  const rows: TreeItem[] = [];
  const isConnecting = request === "connection";
  // While connecting, the row stays even if a connectable profile has already arrived. Another
  // pending request hides it.
  if (isConnecting || (mayConnect && !isConnected && !request)) {
    rows.push({
      id: "connect",
      icon: plus,
      label: isConnecting ? t`Connecting browser…` : t`Connect browser`,
      loading: isConnecting,
      ...(ownBrowsers.length > 1
        ? {
            actions: ownBrowsers.map((name) => ({
              label: name,
              onSelect: () => void connectBrowser(panel, id, name),
            })),
          }
        : { onClick: () => void connectBrowser(panel, id, ownBrowsers[0]) }),
    });
  }
  // With no profiles and nothing pending, the list can hold both the connect row and this one.
  if (profiles.length === 0) {
    rows.push(newSessionItem(request, () => void openBrowserSession(panel, id)));
  }
  return (
    <>
      {profiles.map((profile, index) => (
        <BrowserProfileRow
          key={profile.id}
          browsers={browsers}
          profile={profile}
          isLast={rows.length === 0 && index === profiles.length - 1}
          lineLevels={lineLevels}
        />
      ))}
      {rows.map((item, index) => (
        <TreeItemRow
          key={item.id}
          item={item}
          isLast={index === rows.length - 1}
          lineLevelsPrefix={lineLevels}
        />
      ))}
    </>
  );
});

/**
 * Looks for browsers once per mount. Until an answer comes, or if detection fails, the list is
 * empty and the connect row is a plain click without a browser name; two or more names turn it
 * into a menu.
 */
function useOwnBrowsers(): string[] {
  const [names, setNames] = useState<string[]>([]);
  useEffect(() => {
    runtime.detectBrowsers().then(
      // Another empty list would draw all rows again.
      (found) => found.length > 0 && setNames(found),
      () => {},
    );
  }, []);
  return names;
}
