/*
 * Draws a card of at most 340px that explains incognito browsing from texts handed in as props.
 * Nothing is worded, fetched or remembered here, so what it shows depends on the props alone. The
 * title, the description and the list of what is not saved are printed as plain text, while the
 * last two texts pass through WithBold and stand below a dividing line.
 */
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import styled from "styled-components";
import { WithBold } from "../../components/text/with-bold.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";

export interface IncognitoTexts {
  title: string;
  description: string;
  notSavedLabel: string;
  /**
   * Each item serves as its own React key, so two equal items would clash.
   */
  notSavedItems: readonly string[];
  /** Who they are stands between "<b>" and "</b>". */
  teammates: string;
  stillVisible: string;
}

const Card = styled.section`
  display: grid;
  gap: ${spacing.lg}px;
  width: 340px;
  max-width: 100%;
  padding: ${spacing.xl}px;
  background: color-mix(in srgb, var(--purple) 9%, var(--bg-elevated));
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
  user-select: text;
  ${smoothCorners("16px")}

  h2 {
    display: flex;
    align-items: center;
    gap: ${spacing.md}px;
    color: var(--text-primary);
    font-size: 15px;
    font-weight: 600;
  }

  h2 > svg {
    flex: none;
    color: var(--purple);
  }

  b {
    color: var(--text-primary);
    font-weight: 600;
  }

  ul {
    margin-top: ${spacing.sm}px;
    padding-left: ${spacing.xl}px;
  }
`;

/**
 * The line above it sets what others can still see apart from what is not saved.
 */
const Others = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  padding-top: ${spacing.lg}px;
  border-top: 1px solid ${tint("--purple", 0.25)};
`;

/** Explains what an incognito tab keeps to itself. */
export function IncognitoInfo(texts: IncognitoTexts) {
  // Of these, teammates and stillVisible go through one map with the text as key, so they must
  // differ from each other.
  const { description, notSavedItems, notSavedLabel, stillVisible, teammates, title } = texts;
  return (
    <Card>
      <h2>
        <DetectiveIcon size={20} weight="fill" />
        {title}
      </h2>
      <p>{description}</p>
      <div>
        <b>{notSavedLabel}</b>
        <ul>
          {notSavedItems.map((item) => (
            <li key={item}>{item}</li>
          ))}
        </ul>
      </div>
      <Others>
        {[teammates, stillVisible].map((text) => (
          <p key={text}>
            <WithBold text={text} />
          </p>
        ))}
      </Others>
    </Card>
  );
}
