/*
 * Renders an anchor with an address of its own, but leaves what a click does to its caller.
 */
import type { MouseEvent, ReactNode } from "react";
import styled from "styled-components";

const Link = styled.a`
  color: inherit;
  text-decoration: none;

  &:is(:hover, :focus-visible) {
    color: var(--text-primary);
    text-decoration: underline;
    text-underline-offset: 2px;
  }
`;

interface RowLinkProps {
  href: string;
  onOpen(): void;
  children: ReactNode;
}

/** Leads from a row whose own click does something else. */
export function RowLink({ href, onOpen, children }: RowLinkProps) {
  const follow = (event: MouseEvent) => {
    // Without this the browser would follow the address itself, besides what onOpen does.
    event.preventDefault();
    // Keeps the click from the row around it, whose own handler would run as well.
    event.stopPropagation();
    onOpen();
  };
  return (
    <Link href={href} data-row-interactive="" onClick={follow}>
      {children}
    </Link>
  );
}
