import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { Children, type KeyboardEvent, type ReactNode, useState } from "react";
import { SlideSwap } from "../../components/slide-swap.tsx";
import { textIn } from "../../components/text-in.ts";
import { BodyContent, ScrollingBody } from "./activity-body.tsx";
import {
  ActivityBox,
  Chevron,
  IconSlot,
  Mark,
  ShimmerTitle,
  Subtitle,
  Title,
  TitleLine,
} from "./activity-style.ts";

export interface ActivityRowProps {
  icon?: ReactNode;
  hideIcon?: boolean;
  title: ReactNode;
  streamingTitle?: string;
  subtitle?: ReactNode;
  /** Stands behind the title, and is never cut. */
  mark?: string;
  /** The body. */
  children?: ReactNode;
  isStreaming?: boolean;
  defaultExpanded?: boolean;
  /** When given, the caller keeps the state, and a click goes to `onClick`. */
  expanded?: boolean;
  /** The row is open while it streams, and takes no click meanwhile. */
  autoExpandOnStream?: boolean;
  autoCollapseOnDone?: boolean;
  /** The row stays open when this ends. */
  forceExpanded?: boolean;
  /** For a click that does not toggle the body. */
  onClick?(): void;
  clickable?: boolean;
  /** Shows the chevron; by default when there is a body. */
  expandable?: boolean;
  titleLineHeight?: string;
  /** The body takes the room that it needs, instead of scrolling. */
  growContent?: boolean;
  /** More room around the body, and the title is not cut. */
  groupBody?: boolean;
  onUserExpand?(): void;
  /** A new key slides the title away. */
  liveKey?: string;
}

/** One line about something that the agent does beside writing, with more below it on a click. */
export function ActivityRow(props: ActivityRowProps) {
  const { icon, children, expanded, onClick, liveKey, titleLineHeight } = props;
  const { isStreaming = false, autoExpandOnStream = true, growContent = false } = props;
  const [isOwnOpen, setOwnOpen] = useOwnExpansion({ ...props, isStreaming, autoExpandOnStream });
  const hasBody = Children.toArray(children).length > 0;
  const canExpand = props.expandable ?? hasBody;
  const isOpen = props.forceExpanded || (expanded ?? isOwnOpen);
  const isInteractive = Boolean(props.clickable || canExpand || onClick);

  const press = () => {
    if (isStreaming && autoExpandOnStream) return;
    if (!hasBody || expanded !== undefined) return onClick?.();
    setOwnOpen(!isOwnOpen);
    if (!isOwnOpen) props.onUserExpand?.();
  };
  const pressByKey = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " "))
      return;
    event.preventDefault();
    press();
  };
  const asButton = isInteractive && {
    role: "button",
    tabIndex: 0,
    "aria-expanded": canExpand ? isOpen : undefined,
    "data-ambient-hit": "",
    onClick: press,
    onKeyDown: pressByKey,
  };
  const title = drawTitle(props);

  return (
    <ActivityBox $isGroup={Boolean(props.groupBody)}>
      <TitleLine
        $isInteractive={isInteractive}
        $isSticky={isStreaming && isOpen && growContent}
        style={titleLineHeight ? { lineHeight: titleLineHeight } : undefined}
        {...asButton}
      >
        {icon && !props.hideIcon && <IconSlot aria-hidden>{icon}</IconSlot>}
        {liveKey === undefined ? title : <SlideSwap id={liveKey}>{title}</SlideSwap>}
        {props.mark && <Mark>{props.mark}</Mark>}
        {canExpand && (
          <Chevron aria-hidden>
            <CaretRightIcon size={12} weight="bold" />
          </Chevron>
        )}
      </TitleLine>
      {isOpen && hasBody && growContent && <BodyContent>{children}</BodyContent>}
      {isOpen && hasBody && !growContent && (
        <ScrollingBody isStreaming={isStreaming}>{children}</ScrollingBody>
      )}
    </ActivityBox>
  );
}

/** Follows the props while it is drawn, so that no frame shows a state that is about to change. */
function useOwnExpansion(props: ActivityRowProps) {
  const { isStreaming, autoExpandOnStream, autoCollapseOnDone, forceExpanded } = props;
  const opensItself = Boolean(isStreaming && autoExpandOnStream);
  const [isOpen, setOpen] = useState(
    Boolean(props.defaultExpanded || opensItself || forceExpanded),
  );
  const [seen, setSeen] = useState({ isStreaming, opensItself, forceExpanded });
  const isSame =
    seen.isStreaming === isStreaming &&
    seen.opensItself === opensItself &&
    seen.forceExpanded === forceExpanded;
  if (!isSame) {
    setSeen({ isStreaming, opensItself, forceExpanded });
    if (opensItself || forceExpanded) setOpen(true);
    else if (seen.isStreaming && !isStreaming && autoCollapseOnDone) setOpen(false);
  }
  return [isOpen, setOpen] as const;
}

function drawTitle({ title, streamingTitle, subtitle, isStreaming, groupBody }: ActivityRowProps) {
  if (isStreaming) {
    const doing = stripTrailingDots(streamingTitle ?? textIn(title)) || textIn(title);
    const detail = textIn(subtitle).trim();
    return <ShimmerTitle>{detail ? `${doing}  ${detail}` : doing}</ShimmerTitle>;
  }
  return (
    <Title $isCut={!groupBody}>
      {title}
      {subtitle && <Subtitle> {subtitle}</Subtitle>}
    </Title>
  );
}

/** The shimmer already says that it goes on. The one dot of "Sek." stays. */
function stripTrailingDots(text: string): string {
  return text.replace(/(\.{2,}|…)$/, "");
}
