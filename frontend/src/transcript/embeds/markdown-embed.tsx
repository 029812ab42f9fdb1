import { createContext, useContext } from "react";
import { ChipDisplayMode } from "../../components/links/link-context.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { PageServicesContext } from "../../components/page-services.ts";
import { classifyEmbed } from "./classify-embed.ts";
import { DriveFilePreviewCard, type MarkdownView } from "./drive-file-preview-card.tsx";
import { ExternalLinkEmbed } from "./external-link-embed.tsx";
import { ForeignPicture } from "./foreign-picture.tsx";
import { ImageEmbed, VideoEmbed } from "./media-embeds.tsx";

const StoreItemEmbed = onDemand(
  async () => (await import("./app-catalog-card.tsx")).StoreItemEmbed,
);

/** A markdown file may show itself, so files inside a file's card are chips. */
const IsInsideFile = createContext(false);

interface MarkdownEmbedProps {
  src: string;
  alt: string;
  Markdown: MarkdownView;
}

/** What markdown writes as a picture; its address decides what it becomes. */
export function MarkdownEmbed({ src, alt, Markdown }: MarkdownEmbedProps) {
  const isInsideFile = useContext(IsInsideFile);
  const { embeds } = useContext(PageServicesContext) ?? {};
  if (!src) return null;
  const embed = classifyEmbed(src);
  const { url } = embed;
  const chip = <ResourceChip href={url}>{alt || url}</ResourceChip>;
  const isPicture = embed.kind === "image" || embed.kind === "video";
  if (embeds === "none" || (embeds === "pictures" && !isPicture)) return chip;
  switch (embed.kind) {
    case "file":
      if (isInsideFile) return chip;
      return (
        <IsInsideFile value>
          <DriveFilePreviewCard uri={url} Markdown={Markdown} />
        </IsInsideFile>
      );
    case "store":
      return <StoreItemEmbed catalogItemId={embed.catalogItemId} url={url} />;
    case "external":
      return <ExternalLinkEmbed url={url} label={alt} />;
    case "image":
      return (
        <ForeignPicture src={url}>
          <ImageEmbed key={url} src={url} alt={alt} />
        </ForeignPicture>
      );
    case "video":
      return (
        <ForeignPicture src={url}>
          <VideoEmbed key={url} src={url} />
        </ForeignPicture>
      );
    case "chip":
      return <ChipDisplayMode value="block">{chip}</ChipDisplayMode>;
  }
}
