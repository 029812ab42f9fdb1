/*
 * Draws a small decorative mark in a box of fixed size. A logo known for the service comes first,
 * then the database glyph, then the glyph of the type, and a key when the type is unknown. The
 * mark may be larger than its box, which centres it and doesn't let it shrink, so the layout
 * around depends on the box alone.
 */
import { CloudIcon } from "@phosphor-icons/react/Cloud";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { PasswordIcon } from "@phosphor-icons/react/Password";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { cloneElement, type ReactElement } from "react";
import styled from "styled-components";
import { ownValue } from "#shared/json.ts";
import { hasProviderLogo, providerLogoDataUrl } from "../catalog/provider-logos.ts";

const glyphsByType: Record<string, ReactElement<{ size?: number }>> = {
  login: <PasswordIcon />,
  oauth: <CloudIcon />,
  app_credential: <CloudIcon />,
  custom: <PuzzlePieceIcon />,
};

const Box = styled.span`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;

  > * {
    flex: none;
  }
`;

interface ServiceIconProps {
  type: string;
  service?: string | null;
  size?: number;
  /** The pictures have a margin of their own, so by default they reach beyond the box. */
  assetSize?: number;
}

/** Marks a secret: by the logo of its service, else by its type. */
export function ServiceIcon(props: ServiceIconProps) {
  // With the default size of 20 the mark gets 24.6, rounded to 25, and reaches about 2.5 pixels
  // beyond each side.
  const { type, service, size = 20, assetSize = Math.round(size * 1.23) } = props;
  // This is chosen before the logo is looked up, and is drawn only if there is none.
  const glyph =
    service === "database" ? <DatabaseIcon /> : (ownValue(glyphsByType, type) ?? <KeyIcon />);
  return (
    <Box aria-hidden style={{ width: size, height: size }}>
      {service && hasProviderLogo(service) ? (
        <img alt="" src={providerLogoDataUrl(service)} width={assetSize} height={assetSize} />
      ) : (
        cloneElement(glyph, { size: assetSize })
      )}
    </Box>
  );
}
