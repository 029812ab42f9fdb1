import { type ReactNode, useRef } from "react";
import styled from "styled-components";
import { useStrayLetters } from "../../components/field/use-stray-letters.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { useArrowKeys } from "./use-arrow-keys.ts";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
`;

/** 680 wide in the middle; the button that closes the page lies above the upper right corner. */
const sideSpace = "max(48px, 50% - 340px)";

/** Head and body keep the same width, whether or not the body has a scrollbar. */
const Head = styled.div`
  overflow: hidden;
  scrollbar-gutter: stable;
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.xl}px;
  padding: 56px ${sideSpace} ${spacing.md}px;
`;

const Body = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: 20px;
  min-height: 0;
  padding: 0 ${sideSpace} 48px;
  overflow-y: auto;

  > * {
    flex: none;
  }
`;

/** What "Customize" shows: a head that stays, and below it what scrolls. */
export function PanelPage({ head, children }: { head: ReactNode; children: ReactNode }) {
  const page = useRef<HTMLDivElement>(null);
  useArrowKeys(page);
  // Its first field is the search.
  useStrayLetters(page, () => page.current?.querySelector("input")?.focus());
  return (
    <Page ref={page}>
      <Head>{head}</Head>
      <Body>{children}</Body>
    </Page>
  );
}
