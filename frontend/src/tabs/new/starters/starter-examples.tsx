/*
 * Shows the examples of the starter that is selected in the store: as a grid of cards when its
 * surface is `gallery`, else as one button per example. A click in either form hands the example's
 * prompt to the caller's callback and does nothing more. Both the list and the surface are read
 * while rendering, so a change in the store redraws them.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { NewTabStarters } from "#shared/runtime/workspace/new-tab/starters/new-tab-starters.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { ExampleCard, Photo } from "./example-card.tsx";
import { EXAMPLE_ICONS } from "./example-icons.tsx";

/**
 * Four equal columns, or two once the viewport is at most 768 px wide.
 */
const Grid = styled.div`
  display: grid;
  grid-template-columns: repeat(4, 1fr);
  gap: ${spacing.md}px;

  @media (max-width: 768px) {
    grid-template-columns: repeat(2, 1fr);
  }
`;

const Row = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  height: 40px;
  padding: 0 ${spacing.xl}px;
  border: 0;
  background: none;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  ${smoothCorners("var(--radius-lg)")}

  &:is(:hover, :focus-visible) {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

/** The examples of the active starter, as rows or as cards. */
export const StarterExamples = observer(function StarterExamples(props: {
  starters: NewTabStarters;
  onUsePrompt(prompt: string): void;
}) {
  const { starters, onUsePrompt } = props;
  const examples = starters.selectedStarterExamples;
  if (starters.selectedStarterSurface === "gallery") {
    return (
      <Grid>
        {examples.map(({ id, title, image, prompt }) => (
          <ExampleCard key={id} title={title} titleSide="right" onClick={() => onUsePrompt(prompt)}>
            {image && <Photo src={image} style={{ objectPosition: "top" }} />}
          </ExampleCard>
        ))}
      </Grid>
    );
  }
  // The rows come back without an element around them, so the parent of this component lays them
  // out. The default gives the lookup a string key for an example that names no icon.
  return examples.map(({ id, title, icon = "", prompt }) => {
    return (
      <Row key={id} type="button" onClick={() => onUsePrompt(prompt)}>
        {EXAMPLE_ICONS[icon]}
        {title}
      </Row>
    );
  });
});
