import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import styled from "styled-components";
import { bodyLineHeight, fontSizes, spacing } from "../tokens/sizes.ts";

const Callout = styled.div`
  display: flex;
  align-items: flex-start;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px;
  border: 1px dashed var(--border-visible);
  border-radius: var(--radius-sm);
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
`;

const IconSlot = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  height: 1lh;
`;

/** A remark beside the content of a page. */
export function InfoCallout({ icon, children }: { icon?: ReactNode; children: ReactNode }) {
  return (
    <Callout>
      {icon && <IconSlot>{icon}</IconSlot>}
      <div>{children}</div>
    </Callout>
  );
}

const Row = styled.div`
  display: flex;
  align-items: center;

  &:has(> [role="button"]:is(:hover, :focus-visible)) {
    background: var(--bg-hover);
  }
`;

const Main = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.lg}px;
  min-width: 0;
  min-height: 64px;
  padding: ${spacing.md}px ${spacing.xl}px;
  outline: none;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
`;

const Texts = styled.div`
  flex: 1;
  min-width: 0;
`;

const Value = styled.div<{ $danger: boolean }>`
  color: var(${({ $danger }) => ($danger ? "--error" : "--text-primary")});
  font-size: ${fontSizes.body}px;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
`;

const Trailing = styled.div`
  display: flex;
  flex: none;
  padding-right: ${spacing.lg}px;
`;

interface InfoRowProps extends ComponentProps<"div"> {
  label?: ReactNode;
  danger?: boolean;
  /** Stands beside the button, not in it. */
  trailing?: ReactNode;
}

/** A value below its name; with `onClick`, a button. */
export function InfoRow(props: InfoRowProps) {
  const { label, children, danger = false, trailing, ...main } = props;
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.target !== event.currentTarget || !["Enter", " "].includes(event.key)) return;
    event.preventDefault();
    event.currentTarget.click();
  };
  return (
    <Row>
      <Main {...(main.onClick && { role: "button", tabIndex: 0, onKeyDown })} {...main}>
        <Texts>
          {label}
          <Value $danger={danger}>{children}</Value>
        </Texts>
        {main.onClick && !danger && !trailing && <CaretRightIcon size={12} />}
      </Main>
      {trailing && <Trailing>{trailing}</Trailing>}
    </Row>
  );
}
