/*
 * Draws the vault tab: it opens the vault for the tab, lays out lists and detail by measured
 * width, and takes care of focus and shortcuts. One `OpenVault` object is shared by sidebars,
 * detail, dialogs and keys, so a selection made in one shows in the others. A wide page has both
 * lists beside the detail; a narrow one has a bar on top and leaves out the detail while its list
 * is open. Shortcuts and focus moves apply just while this tab is the active one.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { VaultIcon } from "@phosphor-icons/react/Vault";
import { observer } from "mobx-react-lite";
import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import type { VaultTab } from "#shared/runtime/control/vault/vault-tab.ts";
import { hasInteractivePanel } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { isFocusNowhere, passFocusOn } from "#shared/runtime/ground/page/focus.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { useListKeyboardNav } from "../../components/list/use-list-keyboard-nav.ts";
import { isEditableTarget } from "../../components/menu/native-menu.ts";
import { PageDescription, SectionHeading } from "../../components/page/page-text.ts";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { CollectionsSidebar } from "./collections-sidebar.tsx";
import { CompactVaultBar } from "./compact-vault-bar.tsx";
import { SecretDetail } from "./secret-detail.tsx";
import { SecretsSidebar } from "./secrets-sidebar.tsx";
import { VaultDialogHosts } from "./vault-dialog-hosts.tsx";

/** Below this width the lists stand above the secret. */
const wideLayoutWidth = 820;

const Page = styled.div`
  display: flex;
  flex: 1;
  min-height: 0;

  &[data-compact] {
    flex-direction: column;
  }
`;

/**
 * The negative `tabIndex` used with this area lets code focus it without making it a Tab stop,
 * hence no outline. `min-width: 0` lets it shrink below the width of its content.
 */
const DetailArea = styled.div`
  flex: 1;
  min-width: 0;
  min-height: 0;
  padding: 28px;
  overflow-y: auto;
  outline: none;

  > * {
    max-width: 640px;
    margin: 0 auto;
  }

  [data-compact] > & {
    padding: ${spacing.xl}px;
  }
`;

const Notice = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  min-height: 100%;
  color: var(--text-muted);
  text-align: center;

  p {
    max-width: 380px;
  }
`;

export const VaultTabView = observer(function VaultTabView({ tab }: { tab: VaultTab }) {
  // Runs after the first render, so `tab.vault` can still be unset then and nothing is drawn. What
  // `open` returns goes to React as the cleanup. The hook has to stay above the early return, as
  // hooks must run in the same order on each render.
  useLayoutEffect(() => tab.open(OpenVault), [tab]);
  if (!runtime.space.currentSpaceId) {
    return <Notice>{t`Select a space to manage secrets.`}</Notice>;
  }
  return tab.vault && <VaultPage tabId={tab.id} page={tab.vault} />;
});

interface VaultPageProps {
  tabId: string;
  page: OpenVault;
}

const VaultPage = observer(function VaultPage({ tabId, page }: VaultPageProps) {
  const frame = useRef<HTMLDivElement>(null);
  const detail = useRef<HTMLDivElement>(null);
  const isCompact = useIsNarrow(frame);
  const isActive = runtime.panes.isActivePaneTab(tabId);
  const { isListOpen } = page;

  const takeKeyboard = () => {
    // The press that makes this the active pane may have opened a menu.
    if (hasInteractivePanel()) return;
    // Focus that is already inside the page stays where it is, so a field in use is not robbed.
    // Otherwise the detail area takes it; on a narrow page with the list open that area is not
    // mounted, and nothing happens.
    if (!frame.current?.contains(document.activeElement)) detail.current?.focus();
  };
  useTabKeyboard(tabId, isActive, takeKeyboard);
  // Else Tab would lead nowhere once the focused field has gone.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what removes fields
  useEffect(() => {
    // Acts just when no element has the focus, so focus that the user has put elsewhere is not
    // pulled back.
    if (isActive && isFocusNowhere()) takeKeyboard();
  }, [page.isEditing, page.selectedId, isListOpen, isCompact]);
  useVaultKeys(page, isActive);

  const onContextMenu = (event: MouseEvent) => {
    // The browser's own menu stays for text fields and selected text, where the user needs its
    // copy and paste.
    const isForBrowser = isEditableTarget(event.target) || hasSelectedText();
    if (!isForBrowser) event.preventDefault();
  };

  return (
    <Page
      ref={frame}
      data-private=""
      data-allow-shell-tab-focus="true"
      data-compact={isCompact || undefined}
      onContextMenu={onContextMenu}
    >
      {isCompact ? (
        <CompactVaultBar page={page} />
      ) : (
        <>
          <ResizableContainer
            storageKey="vault-collections-sidebar"
            defaultSize={180}
            minSize={140}
            maxSize={280}
          >
            <CollectionsSidebar page={page} />
          </ResizableContainer>
          <ResizableContainer
            storageKey="vault-sidebar"
            defaultSize={220}
            minSize={180}
            maxSize={360}
          >
            <SecretsSidebar page={page} />
          </ResizableContainer>
        </>
      )}
      {!(isCompact && isListOpen) && (
        <DetailArea ref={detail} tabIndex={-1}>
          <Detail page={page} />
        </DetailArea>
      )}
      <VaultDialogHosts page={page} />
    </Page>
  );
});

const Detail = observer(function Detail({ page }: { page: OpenVault }) {
  const { opened, shownSecret, vault } = page;
  // The `key` remounts the detail for another opened secret, so local state of one does not show
  // up under the next.
  if (opened && shownSecret) {
    return <SecretDetail key={opened.id} page={page} opened={opened} secret={shownSecret} />;
  }
  // Until the secrets are loaded an empty list proves nothing; without this line the notice of an
  // empty vault would flash by.
  if (!vault.secretsReady) return null;
  if (vault.secrets.length > 0) {
    return (
      <VaultNotice title={t`Select an item`}>
        {t`Choose a secret from the sidebar to view its details.`}
      </VaultNotice>
    );
  }
  return (
    <VaultNotice
      title={t`Your vault is empty`}
      action={<FirstSecretButton onClick={() => page.addSecret()} />}
    >
      {t`Store API keys, login credentials, and tokens. Your agent can use them to authenticate with services on your behalf.`}
    </VaultNotice>
  );
});

/** It goes with the dialog that it has opened, once that has saved a secret; whoever had the keyboard here reads it there. */
function FirstSecretButton({ onClick }: { onClick(): void }) {
  const button = useRef<HTMLButtonElement>(null);
  // The cleanup of a layout effect runs before React takes the button out of the document, while
  // it can still hold the focus. That of a plain effect could come too late.
  useLayoutEffect(() => {
    const element = button.current;
    // Looked up on mount and kept for the cleanup. On this page `DetailArea` is the ancestor with
    // a tabindex.
    const detail = element?.closest<HTMLElement>("[tabindex]");
    return () => {
      if (element) passFocusOn(element, () => detail?.focus());
    };
  }, []);
  return (
    <Tooltip content={t`Create a new secret`} shortcut="mod+c">
      <PrimaryButton ref={button} left={<PlusIcon size={14} />} onClick={onClick}>
        {t`Add your first secret`}
      </PrimaryButton>
    </Tooltip>
  );
}

interface VaultNoticeProps {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}

function VaultNotice({ title, action, children }: VaultNoticeProps) {
  return (
    <Notice>
      <VaultIcon size={48} weight="thin" />
      <SectionHeading>{title}</SectionHeading>
      <PageDescription>{children}</PageDescription>
      {action}
    </Notice>
  );
}

/**
 * A handler returns `false` to leave its key to others. `whileActive` does so for an inactive tab
 * and for an action that returned exactly `false`. Example for mod+s: when not editing, `act`
 * gives `false` and the key passes on; when editing, `void` gives `undefined`, which is not
 * `false`, so the key counts as used.
 */
function useVaultKeys(page: OpenVault, isActive: boolean) {
  const { filter, selectedId } = page;
  /** Leaves the key to others while the user works elsewhere. */
  const whileActive = (act: () => unknown) => () => isActive && act() !== false;
  const ownKey = { global: true, priority: 10 };

  // With text selected, mod+c has to remain the usual copy, so the shortcut steps back.
  const add = whileActive(() => !hasSelectedText() && page.addSecret());
  useShortcut("mod+c", add, { ...ownKey, name: t`New secret` }, [page, isActive]);
  const edit = whileActive(() => page.selectedId !== null && page.editSecret());
  useShortcut("mod+e", edit, { ...ownKey, name: t`Edit secret` }, [page, isActive]);
  const save = whileActive(() => page.isEditing && void page.save());
  useShortcut("mod+s", save, { ...ownKey, name: t`Save secret` }, [page, isActive]);
  // Escape is taken during an edit; at other times it stays free for whatever else listens.
  const discard = whileActive(() => page.isEditing && page.leaveEdit());
  useShortcut("escape", discard, { ...ownKey, name: t`Discard changes` }, [page, isActive]);

  // Moves through the filtered list, so hidden secrets are skipped. It is off while a menu or
  // dialog has the keyboard, or its keys would change the selection behind it.
  useListKeyboardNav({
    items: filter.found,
    selectedId,
    getId: ({ id }) => id,
    onSelect: (id) => page.select(id),
    enabled: isActive && !hasInteractivePanel(),
  });
}

/**
 * A selection of nothing but white space counts as none.
 */
function hasSelectedText(): boolean {
  return Boolean(getSelection()?.toString().trim());
}

/**
 * Measures the element and not the window, since a pane can be much narrower than the window. A
 * width of 819 is narrow, 820 is already wide.
 */
function useIsNarrow(element: RefObject<HTMLElement | null>): boolean {
  const [isNarrow, setNarrow] = useState(false);
  useLayoutEffect(() => {
    const measured = element.current;
    if (!measured) return;
    const measure = () => setNarrow(measured.clientWidth < wideLayoutWidth);
    // Measured once before the browser paints, so a narrow page does not first appear in the wide
    // layout.
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(measured);
    return () => sizes.disconnect();
  }, [element]);
  return isNarrow;
}
