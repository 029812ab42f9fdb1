/*
 * Builds the commands that are offered whatever tab is active. `programActions` lists them in
 * palette order, with the browser and terminal commands spread in at their places;
 * `globalPaletteActions` then filters that list by who is signed in and appends the window
 * command. Labels, sublabels and the presence of some commands are read while building, so the
 * list reflects the state at that moment. The closures in `onSelect` and `canExecute` read theirs
 * when they are called.
 */
import { t } from "@lingui/core/macro";
import type {} from "../../../types/shell-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { isMacPlatform } from "../../ground/shortcuts/mac-platform.ts";
import { bookmarkFileActions, newPageActions, startPageActions } from "./browser-actions.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/**
 * Matched against the command ids below, so an id renamed there must be renamed here, or the
 * command disappears for those without a user. The order here has no effect.
 */
const forEverybody = ["check-updates", "change-language", "switch-interface-theme"];
/**
 * A computer may also open browser tabs, provided that `newPageActions` offers the command at all.
 */
const forComputers = [...forEverybody, "new-tab"];

/** The commands that do not depend on a tab, in the order of the palette. */
export function globalPaletteActions(runtime: AppRuntime): PaletteAction[] {
  const { isLoggedInAsComputer, isLoggedInAsUser } = runtime.session;
  // Three cases: a user gets the whole list, a computer the ids in `forComputers`, and a window
  // with neither only those for everybody.
  const withoutUser = isLoggedInAsComputer ? forComputers : forEverybody;
  const offered = programActions(runtime).filter(
    ({ id }) => isLoggedInAsUser || withoutUser.includes(id),
  );
  // The window command is added after the filter, since it needs no sign-in.
  return [...offered, ...windowActions(runtime)];
}

/**
 * The order here is the order in the palette, so a new command goes where it should be listed. One
 * that must work without a user also needs its id in the lists above.
 */
function programActions(runtime: AppRuntime): PaletteAction[] {
  const { actions, locale, panes, settings, theme, updates } = runtime;
  return [
    ...newPageActions(runtime),
    {
      id: "improve-ai",
      label: t`Improve AI`,
      shortcut: "mod+i",
      iconName: "sparkle",
      keywords: keywordsOf(t`improve, ai, rules, self, better, teach, train, skill`),
      onSelect() {
        // Ends in an opened list item, so that whoever goes on typing fills in the first point.
        const text = `${t`Improve yourself so that you:`}\n- `;
        const input = { text, isOffered: true };
        panes.navigation.openResource({ config: { type: "new", input } });
      },
    },
    {
      id: "settings",
      label: t`Settings`,
      shortcut: "mod+comma",
      iconName: "gear",
      keywords: keywordsOf(t`settings, preferences, config, options`),
      onSelect: () => settings.open(),
    },
    {
      id: "check-updates",
      label: t`Check for updates`,
      sublabel: updates.installedVersion ?? undefined,
      iconName: "arrows-clockwise",
      keywords: keywordsOf(t`update, updates, version, release, download, relaunch, restart, ota`),
      // The page for updates opens first and the check runs on without being waited for.
      onSelect() {
        settings.open("updates");
        void updates.checkForUpdates();
      },
    },
    {
      id: "search-files",
      label: t`Search in files`,
      shortcut: "mod+shift+f",
      iconName: "magnifying-glass",
      keywords: keywordsOf(t`search, find, grep, content, files`),
      // Leads back into the palette: `openFileSearch` closes the present opening and starts
      // another in the "files" mode.
      onSelect: () => actions.openFileSearch(),
    },
    ...terminalActions(runtime),
    {
      id: "customize",
      label: t`Integrations`,
      shortcut: "mod+shift+x",
      iconName: "plug",
      keywords: keywordsOf(t`Integrations, extensions, customize, control center, apps, skills`),
      onSelect: () => runtime.customize.open(),
    },
    {
      id: "change-language",
      label: t`Change Language`,
      sublabel: locale.currentLocaleEnglishLabel,
      iconName: "translate",
      keywords: [
        // These stay English, for those who cannot read the language that is on.
        ...keywordsOf("change language, language, locale, translation, translate, i18n"),
        ...keywordsOf(t`language, locale, translation`),
      ],
      // Also goes on in a picker instead of changing anything by itself.
      onSelect: () => locale.openPicker(),
    },
    {
      id: "switch-interface-theme",
      label: t`Switch theme`,
      sublabel: theme.interfaceThemeSwitchSublabel,
      iconName: "circle-half",
      keywords: keywordsOf(t`theme, appearance, color, light, dark, system, switch`),
      onSelect: () => theme.switchMode(),
    },
    {
      id: "vault",
      label: t`Vault`,
      shortcut: "mod+shift+k",
      iconName: "lock",
      keywords: keywordsOf(t`vault, secrets, keys, env, environment`),
      onSelect: () => panes.navigation.openResource({ config: { type: "vault" } }),
    },
    {
      id: "skills",
      label: t`Skills`,
      iconName: "brain",
      keywords: keywordsOf(t`skills, installed, brain, ai, rules, capabilities`),
      onSelect: () => actions.openSkills(),
    },
    ...startPageActions(runtime),
    ...bookmarkFileActions(runtime),
    {
      id: "switch-account",
      label: t`Switch account`,
      iconName: "user-switch",
      keywords: keywordsOf(t`account, switch, login, user, profile`),
      onSelect: () => runtime.accountGate.show(),
    },
    {
      id: "support",
      label: t`Support`,
      iconName: "lifebuoy",
      keywords: keywordsOf(t`support, help, chat, contact, intercom`),
      onSelect: () => runtime.support.openChat(),
    },
    {
      id: "documentation",
      label: t`Documentation`,
      iconName: "book-open",
      keywords: keywordsOf(t`docs, documentation, help, guide`),
      // The address is read on selection, so it fits the language that is on by then.
      onSelect: () => runtime.utils.openUrl(locale.localizedDocsUrl),
    },
    {
      id: "report-issue",
      label: t`Report issue`,
      iconName: "warning",
      keywords: keywordsOf(t`report, issue, bug, problem, feedback, broken`),
      onSelect: () => actions.openReportIssue(),
    },
    {
      id: "shortcuts",
      label: t`Keyboard shortcuts`,
      shortcut: "mod+slash",
      iconName: "keyboard",
      keywords: keywordsOf(t`shortcuts, keyboard, keys, hotkeys, bindings`),
      // In full screen nothing would draw the list.
      canExecute: () => !runtime.frame.isFullScreen,
      onSelect: () => runtime.shortcut.openPanel(),
    },
  ];
}

/** None where no terminal can open. */
function terminalActions({ computer, terminal }: AppRuntime): PaletteAction[] {
  // The computers on which a terminal can open; without one, the panel command is left out as
  // well.
  const { computers } = terminal;
  if (computers.length === 0) return [];
  const iconName = "terminal";
  // One command for each computer, with its name and platform in lower case among the keywords, so
  // that typing either finds it. A missing name leaves an empty label, and `filter(Boolean)` keeps
  // empty words out of the keywords.
  const onEach = computers.map(({ id, label: name, platform }): PaletteAction => {
    const label = name ?? "";
    const words = [label, platform ?? ""].filter(Boolean).map((word) => word.toLowerCase());
    return {
      id: `terminal:${id}`,
      label: t`New terminal on ${label}`,
      iconName,
      keywords: [...keywordsOf(t`terminal, shell, new, open`), ...words],
      onSelect: () => void terminal.openTerminal({ computerId: id }),
    };
  });
  return [
    {
      id: "terminal",
      label: t`New terminal`,
      iconName,
      keywords: keywordsOf(t`terminal, shell, bash, zsh, command, cli, console, new, open`),
      // Without a computer id the choice of the machine is left to the terminal store.
      onSelect: () => void terminal.openTerminal(),
    },
    ...(computers.length > 1 ? onEach : []),
    {
      id: "terminal-panel",
      label: t`Terminal panel`,
      iconName,
      keywords: keywordsOf(t`terminal, shell, panel, dock, show`),
      // Terminals may exist on other computers while this one cannot be controlled, so the panel
      // has a condition of its own.
      canExecute: () => computer.localControlAvailable,
      onSelect: () => terminal.showPanel(),
    },
  ];
}

/** An ordinary browser has its own way into full screen. */
function windowActions({ frame }: AppRuntime): PaletteAction[] {
  const host = globalThis.window?.tovane?.window;
  // The shell's bridge provides the switch. If the bridge or the method is missing, as in an
  // ordinary browser, there is no command and its key stays unbound.
  if (!host?.toggleFullScreen) return [];
  return [
    {
      id: "enter-full-screen",
      label: t`Enter Full Screen`,
      // Where "mod" is Control, the chord would be the key of find.
      shortcut: isMacPlatform() ? "ctrl+mod+f" : "f11",
      iconName: "arrows-out-simple",
      keywords: keywordsOf(t`fullscreen, full screen, window, native, screen`),
      // In full screen it is not listed, and its key leads out again.
      showInPalette: !frame.isFullScreen,
      // One call serves both directions, which lets the same key enter and leave.
      onSelect: () => host.toggleFullScreen?.(),
    },
  ];
}
