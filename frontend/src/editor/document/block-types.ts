import type { MessageDescriptor } from "@lingui/core";
import { msg } from "@lingui/core/macro";
import type { Icon } from "@phosphor-icons/react";
import { CodeBlockIcon } from "@phosphor-icons/react/CodeBlock";
import { ListBulletsIcon } from "@phosphor-icons/react/ListBullets";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { ListNumbersIcon } from "@phosphor-icons/react/ListNumbers";
import { ParagraphIcon } from "@phosphor-icons/react/Paragraph";
import { QuotesIcon } from "@phosphor-icons/react/Quotes";
import { TextHOneIcon } from "@phosphor-icons/react/TextHOne";
import { TextHThreeIcon } from "@phosphor-icons/react/TextHThree";
import { TextHTwoIcon } from "@phosphor-icons/react/TextHTwo";
import type { ChainedCommands } from "@tiptap/core";

interface BlockType {
  id: string;
  label: MessageDescriptor;
  description: MessageDescriptor;
  Icon: Icon;
  apply(chain: ChainedCommands): ChainedCommands;
}

export const BLOCK_TYPES: readonly BlockType[] = [
  {
    id: "paragraph",
    label: msg`Paragraph`,
    description: msg`Regular body text`,
    Icon: ParagraphIcon,
    apply: (chain) => chain.setParagraph(),
  },
  {
    id: "h1",
    label: msg`Heading 1`,
    description: msg`Large section heading`,
    Icon: TextHOneIcon,
    apply: (chain) => chain.toggleHeading({ level: 1 }),
  },
  {
    id: "h2",
    label: msg`Heading 2`,
    description: msg`Medium section heading`,
    Icon: TextHTwoIcon,
    apply: (chain) => chain.toggleHeading({ level: 2 }),
  },
  {
    id: "h3",
    label: msg`Heading 3`,
    description: msg`Small section heading`,
    Icon: TextHThreeIcon,
    apply: (chain) => chain.toggleHeading({ level: 3 }),
  },
  {
    id: "bullet",
    label: msg`Bullet List`,
    description: msg`Unordered list of items`,
    Icon: ListBulletsIcon,
    apply: (chain) => chain.toggleBulletList(),
  },
  {
    id: "numbered",
    label: msg`Numbered List`,
    description: msg`Ordered list with numbers`,
    Icon: ListNumbersIcon,
    apply: (chain) => chain.toggleOrderedList(),
  },
  {
    id: "task",
    label: msg`Task list`,
    description: msg`Checklist with checkboxes`,
    Icon: ListChecksIcon,
    apply: (chain) => chain.toggleTaskList(),
  },
  {
    id: "quote",
    label: msg`Quote`,
    description: msg`Capture a quotation`,
    Icon: QuotesIcon,
    apply: (chain) => chain.toggleBlockquote(),
  },
  {
    id: "code",
    label: msg`Code Block`,
    description: msg`Monospaced code snippet`,
    Icon: CodeBlockIcon,
    apply: (chain) => chain.toggleCodeBlock(),
  },
];
