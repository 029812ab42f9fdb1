import { ringOutline } from "../boot-logo/boot-logo.tsx";

/** The product's mark in the colour of the text around it. */
export function BrandMark({ size = 14 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="41 41 118 118" fill="currentColor" aria-hidden="true">
      <path fillRule="evenodd" d={ringOutline} />
    </svg>
  );
}
