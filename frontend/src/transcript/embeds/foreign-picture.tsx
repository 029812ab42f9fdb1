import { t } from "@lingui/core/macro";
import { ImageIcon } from "@phosphor-icons/react/Image";
import { observer } from "mobx-react-lite";
import { type MouseEvent, type ReactNode, useContext, useRef } from "react";
import styled from "styled-components";
import { parseUrl } from "#shared/url/own-addresses.ts";
import { PictureGateContext } from "../../components/picture-gate.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

const Place = styled.span`
  outline: none;
`;

const ShowButton = styled.button`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.md}px;
  max-width: 100%;
  min-height: 40px;
  padding: 6px 12px;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  text-align: start;
  overflow-wrap: anywhere;
  vertical-align: middle;
  ${smoothCorners("12px")}

  &:is(:hover, :focus-visible) {
    border-color: var(--border-visible);
    color: var(--text-primary);
  }

  svg {
    flex: none;
  }
`;

/** A picture or a film of a host that the user may not want to hear from them: it comes after a press. */
export const ForeignPicture = observer(function ForeignPicture({
  src,
  children,
}: {
  src: string;
  children: ReactNode;
}) {
  const gate = useContext(PictureGateContext);
  const place = useRef<HTMLSpanElement>(null);
  if (!gate) return children;

  const show = (event: MouseEvent) => {
    // It may stand inside a link.
    event.preventDefault();
    event.stopPropagation();
    gate.letIn(src);
    // The button goes, and the keyboard stays here.
    place.current?.focus({ preventScroll: true });
  };
  const host = parseUrl(src)?.host ?? src;
  return (
    <Place ref={place} tabIndex={-1}>
      {gate.mayLoad(src) ? (
        children
      ) : (
        <ShowButton type="button" onClick={show}>
          <ImageIcon size={18} />
          {t`Show pictures from ${host}`}
        </ShowButton>
      )}
    </Place>
  );
});
