import { untracked } from "mobx";
import { observer } from "mobx-react-lite";
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled, { css } from "styled-components";
import { openLink } from "../../components/links/open-link.ts";
import { MentionChips } from "../mentions/mention-chip-view.tsx";
import { MentionMenu } from "../mentions/mention-menu.tsx";
import { AgentEditLink } from "./agent-edit-link.tsx";
import { BlockMenu } from "./block-menu.tsx";
import { type DocumentProps, isEditable } from "./document-props.ts";
import { DocumentSession } from "./document-session.ts";
import { documentStyle } from "./document-style.ts";
import { FormattingToolbar } from "./formatting-toolbar.tsx";

const Frame = styled.div<{ $grows?: boolean }>`
  ${({ $grows }) =>
    $grows
      ? null
      : css`
          height: 100%;
          overflow-y: auto;
          container-type: size;
          scrollbar-width: thin;
        `}
`;

/** Plain blocks only: any other layout would measure the whole text twice for a key. */
const Page = styled.div`
  position: relative;

  .ProseMirror {
    box-sizing: border-box;
    min-height: var(--document-min-height, 100cqh);
    padding: var(--document-padding, 32px 48px);
    outline: none;
    color: var(--text-primary);
    ${documentStyle}
  }

  .is-editor-empty:first-child::before {
    content: attr(data-placeholder);
    float: left;
    height: 0;
    color: var(--text-muted);
    pointer-events: none;
  }
`;

/** A markdown text as the document that it means, which is edited as it looks. */
export const DocumentEditor = observer(function DocumentEditor(props: DocumentProps) {
  const { scrollWithParent } = props;
  const canEdit = isEditable(props);
  const page = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  // What it reads of itself would have all drawn again, with the text from before the first letter.
  const [session] = useState(() => untracked(() => new DocumentSession(props)));

  useLayoutEffect(() => {
    if (!surface.current) return;
    session.mount(surface.current);
    return () => session.unmount();
  }, [session]);
  useLayoutEffect(() => session.update(props));

  useEffect(() => {
    const release = () => session.setPointerDown(false);
    window.addEventListener("pointerup", release);
    return () => window.removeEventListener("pointerup", release);
  }, [session]);

  const onClick = (event: MouseEvent) => {
    const { target, metaKey, ctrlKey } = event;
    if (!(target instanceof Element)) return;
    const mention = [...session.chips].find(({ dom }) => dom.contains(target))?.mention;
    const href = mention?.url ?? target.closest("a")?.getAttribute("href");
    if (!href) return;
    event.preventDefault();
    const isAside = metaKey || ctrlKey;
    // Where the text can be edited, a plain click on a link sets the caret. A mention has no place for one.
    if (canEdit && !mention && !isAside) return;
    if (href.startsWith("#")) session.showHeading(href.slice(1));
    else (props.onLinkOpen ?? openLink)(href, { activate: canEdit && !mention ? true : !isAside });
  };

  // The tooltip of a control closes at the same key.
  const leadBack = ({ key, target, currentTarget }: KeyboardEvent) => {
    const { view } = session.editor;
    if (key !== "Escape" || !(target instanceof Element)) return;
    // An open menu lies outside, and closes by itself.
    if (currentTarget.contains(target) && !view.dom.contains(target)) view.focus();
  };

  return (
    <Frame
      $grows={scrollWithParent}
      onKeyDown={leadBack}
      onFocus={() => session.setFocus(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) session.setFocus(false);
      }}
    >
      <Page ref={page} onClick={onClick}>
        {canEdit && (
          <>
            <BlockMenu session={session} />
            <FormattingToolbar session={session} />
          </>
        )}
        <div
          ref={surface}
          onPointerDown={() => session.setPointerDown(true)}
          style={{ display: "contents" }}
        />
        <AgentEditLink page={page} {...props} />
        <MentionChips chips={session.chips} />
        <MentionMenu popup={session.popup} />
      </Page>
    </Frame>
  );
});
