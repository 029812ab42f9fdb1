/*
 * Lays out a card from optional slots: icon, words and trailing part in a header, then the media,
 * then the actions.
 */
import type { ReactNode } from "react";
import {
  CardChrome,
  CardDescription,
  CardHeaderRow,
  CardIconSlot,
  CardSpreadRow,
  CardTextColumn,
  CardTightRow,
  CardTitle,
} from "../../components/card/card-chrome.ts";

type CalloutCardProps = Partial<
  Record<"icon" | "title" | "body" | "media" | "actions" | "trailing", ReactNode>
>;

export function CalloutCard({ icon, title, body, media, actions, trailing }: CalloutCardProps) {
  // Icon, title, body and actions get a wrapper only when they are given, so a missing one leaves
  // no empty box. Media and trailing go in bare and bring their own layout.
  return (
    <CardChrome>
      <CardHeaderRow>
        {icon && <CardIconSlot>{icon}</CardIconSlot>}
        <CardTextColumn>
          {title && <CardTitle>{title}</CardTitle>}
          {body && <CardDescription>{body}</CardDescription>}
        </CardTextColumn>
        {trailing}
      </CardHeaderRow>
      {media}
      {actions && (
        <CardSpreadRow>
          <span />
          <CardTightRow>{actions}</CardTightRow>
        </CardSpreadRow>
      )}
    </CardChrome>
  );
}
