import type { MessageDescriptor } from "@lingui/core";
import { msg, t } from "@lingui/core/macro";
import type { Icon } from "@phosphor-icons/react";
import { CodeBlockIcon } from "@phosphor-icons/react/CodeBlock";
import { ListBulletsIcon } from "@phosphor-icons/react/ListBullets";
import { ListNumbersIcon } from "@phosphor-icons/react/ListNumbers";
import { TextBIcon } from "@phosphor-icons/react/TextB";
import { TextHIcon } from "@phosphor-icons/react/TextH";
import { TextItalicIcon } from "@phosphor-icons/react/TextItalic";
import type { ChainedCommands } from "@tiptap/core";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { glassSurface } from "../../components/tokens/surfaces.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import type { DocumentSession } from "./document-session.ts";

interface FormattingAction {
  /** The mark or the block that shows whether it is on. */
  name: string;
  title: MessageDescriptor;
  Icon: Icon;
  apply(chain: ChainedCommands): ChainedCommands;
}

const actions: readonly FormattingAction[] = [
  { name: "bold", title: msg`Bold`, Icon: TextBIcon, apply: (chain) => chain.toggleBold() },
  {
    name: "italic",
    title: msg`Italic`,
    Icon: TextItalicIcon,
    apply: (chain) => chain.toggleItalic(),
  },
  {
    name: "heading",
    title: msg`Heading`,
    Icon: TextHIcon,
    apply: (chain) => chain.toggleHeading({ level: 2 }),
  },
  {
    name: "bulletList",
    title: msg`Bullet list`,
    Icon: ListBulletsIcon,
    apply: (chain) => chain.toggleBulletList(),
  },
  {
    name: "orderedList",
    title: msg`Numbered list`,
    Icon: ListNumbersIcon,
    apply: (chain) => chain.toggleOrderedList(),
  },
  {
    name: "codeBlock",
    title: msg`Code block`,
    Icon: CodeBlockIcon,
    apply: (chain) => chain.toggleCodeBlock(),
  },
];

const gapPx = 8;

const Bar = styled.div`
  position: absolute;
  z-index: 1;
  display: flex;
  gap: 2px;
  padding: 3px;
  ${glassSurface}
  ${smoothCorners("10px")}
`;

/** Lies above the selected text. */
export const FormattingToolbar = observer(function FormattingToolbar(props: {
  session: DocumentSession;
}) {
  const { session } = props;
  return session.hasSelectedText ? <Toolbar session={session} /> : null;
});

const Toolbar = observer(function Toolbar({ session }: { session: DocumentSession }) {
  const { editor, state } = session;
  const bar = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = bar.current;
    const page = element?.offsetParent?.getBoundingClientRect();
    if (!element || !page) return;
    const { from, to } = state.selection;
    const start = editor.view.coordsAtPos(from);
    const end = editor.view.coordsAtPos(to, -1);
    const left = (start.left + (end.top > start.top ? start.left : end.right)) / 2 - page.left;
    const most = page.width - element.offsetWidth;
    const above = start.top - page.top - element.offsetHeight - gapPx;
    element.style.left = `${Math.max(0, Math.min(left - element.offsetWidth / 2, most))}px`;
    element.style.top = `${above < 0 ? end.bottom - page.top + gapPx : above}px`;
  }, [editor, state]);

  return (
    <Bar ref={bar} role="toolbar" aria-label={t`Text formatting`}>
      {actions.map(({ name, title, Icon, apply }) => (
        <Tooltip key={name} content={translate(title)}>
          <IconButton
            $variant="plain"
            $size="sm"
            aria-label={translate(title)}
            aria-pressed={editor.isActive(name)}
            selected={editor.isActive(name)}
            // The text keeps the keyboard and its selection.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => apply(editor.chain()).run()}
          >
            <Icon size={16} />
          </IconButton>
        </Tooltip>
      ))}
    </Bar>
  );
});
