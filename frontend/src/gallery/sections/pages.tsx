/*
 * Lays out the building blocks of pages and catalogues with sample data, one Sample for each
 * group. Cards and SelectableRows hold their own React state and pass it down with the handlers
 * that change it. Catalogue entries and row openers write to the gallery log what a click would
 * open. LongResults places its rows by computed offsets in one tall box. No state passes between
 * the groups, so their order in Content is free.
 */
import { GearIcon } from "@phosphor-icons/react/Gear";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import {
  CatalogEmpty,
  CatalogGrid,
  CatalogGridItem,
  CatalogSection,
  CatalogSections,
  CatalogSectionTitle,
  CatalogShowMoreRow,
  CatalogVirtualRow,
  CatalogVirtualViewport,
} from "../../components/catalog/catalog-layout.tsx";
import { CatalogListRow } from "../../components/catalog/catalog-list-row.tsx";
import { IconTile, LetterIcon } from "../../components/catalog/icon-tile.tsx";
import { InstallButton } from "../../components/catalog/install-button.tsx";
import { hasProviderLogo, providerLogoDataUrl } from "../../components/catalog/provider-logos.ts";
import { openRow, RowOpener } from "../../components/catalog/row-opener.tsx";
import { ShowMoreButton } from "../../components/form/show-more-list.tsx";
import {
  Card,
  CardBody,
  CardDivider,
  CardIcon,
  CardRow,
  CardTitleRow,
  PlainCardRow,
} from "../../components/page/card.ts";
import {
  ListRowSubtitle,
  ListRowText,
  ListRowTitle,
  ToggleCardRow,
} from "../../components/page/list-row.tsx";
import {
  PageDescription,
  PageHeader,
  PageTitle,
  SectionHeading,
} from "../../components/page/page-text.ts";
import { rowActionsHostClass } from "../../components/row-actions/row-action-button.tsx";
import { RowSelectionToggle } from "../../components/row-actions/row-selection-toggle.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * The fixed width makes long titles run out of room, so that the cut can be seen; at full width
 * the sample title might fit.
 */
const Column = styled.div`
  display: grid;
  gap: 12px;
  width: 480px;
`;

/**
 * Wider than Column, since the grid items need room beside each other.
 */
const Catalog = styled.div`
  width: 700px;
`;

function Cards() {
  // The toggle row does not keep its own value here: it is told isOn and its click flips this
  // state. It starts off, and it is forgotten when the section is unmounted.
  const [isOn, setOn] = useState(false);
  // One element used three times, in the filled card and in both rows of the outlined one, so that
  // the same text can be compared in each. The second outlined row has no button, which leaves the
  // text the whole width.
  const rowText = (
    <ListRowText>
      <ListRowTitle>
        A title that is cut when it is longer than its row, which this one is
      </ListRowTitle>
      <ListRowSubtitle>Subtitle</ListRowSubtitle>
    </ListRowText>
  );
  return (
    <Sample name="Card">
      <Column>
        <PageHeader>
          <PageTitle>PageTitle</PageTitle>
          <PageDescription>PageDescription</PageDescription>
        </PageHeader>
        <SectionHeading>SectionHeading</SectionHeading>
        <CardRow>
          <CardIcon>
            <GearIcon />
          </CardIcon>
          <CardBody>
            <CardTitleRow>
              {rowText}
              <Button>Change</Button>
            </CardTitleRow>
          </CardBody>
        </CardRow>
        <Card $variant="outline">
          <PlainCardRow>
            {rowText}
            <Button>Change</Button>
          </PlainCardRow>
          <CardDivider />
          <PlainCardRow>{rowText}</PlainCardRow>
        </Card>
        <ToggleCardRow
          title="Block ads and trackers"
          subtitle="On all pages"
          on={isOn}
          onClick={() => setOn(!isOn)}
        />
      </Column>
    </Sample>
  );
}

/**
 * Each name serves as React key, label and logo lookup at once, so the names must differ from one
 * another. A name for which hasProviderLogo is false gets a LetterIcon instead of a picture;
 * providerLogoDataUrl is asked only after that check.
 */
const providers = ["github", "figma", "unknown"];

const Catalogue = observer(function Catalogue() {
  // Makes a handler for a name, so calling it while rendering writes nothing yet. The install
  // button passes a longer name, and its click on "figma" logs "open: install figma", which tells
  // it apart from a click on the item itself, "open: figma".
  const open = (name: string) => () => gallery.writeLine(`open: ${name}`);
  // The icon is a function of the size, because IconTile decides how large its content is drawn.
  // Below the grid, the two list rows come from one map over false and true: the first is plain
  // and logs "open: list row", the second is bordered and gets no click handler at all, which
  // shows the row as something that cannot be opened.
  return (
    <Sample name="CatalogSections">
      <Catalog>
        <CatalogSections>
          <CatalogSection>
            <CatalogSectionTitle count={providers.length}>Connectors</CatalogSectionTitle>
            <CatalogGrid>
              {providers.map((provider) => (
                <CatalogGridItem
                  key={provider}
                  icon={
                    <IconTile>
                      {(size) =>
                        hasProviderLogo(provider) ? (
                          <img src={providerLogoDataUrl(provider)} width={size} alt="" />
                        ) : (
                          <LetterIcon name={gallery.name} size={size} />
                        )
                      }
                    </IconTile>
                  }
                  name={provider}
                  description="What it is good for, in a line that is cut when it gets too long"
                  action={
                    <InstallButton aria-label="Install" onClick={open(`install ${provider}`)} />
                  }
                  onClick={open(provider)}
                />
              ))}
            </CatalogGrid>
            <CatalogShowMoreRow>
              <ShowMoreButton>Show all</ShowMoreButton>
            </CatalogShowMoreRow>
          </CatalogSection>
          <CatalogEmpty>CatalogEmpty</CatalogEmpty>
        </CatalogSections>
      </Catalog>
      <Column>
        {[false, true].map((bordered) => (
          <CatalogListRow
            key={String(bordered)}
            bordered={bordered}
            leading={<IconTile size={40}>{(size) => <GearIcon size={size} />}</IconTile>}
            title="CatalogListRow"
            subtitle={bordered ? "Bordered" : "Opens by a click"}
            trailing={<InstallButton installed aria-label="Installed" />}
            onClick={bordered ? undefined : open("list row")}
          />
        ))}
      </Column>
    </Sample>
  );
});

/**
 * Used for both the offset of each row and the height of the whole box, so the two stay in step
 * when it changes. It has to leave room for the tallest grid item, or neighbouring rows would
 * overlap.
 */
const resultRowHeight = 64;
/**
 * The numbers 0 to 19, each standing for one row of two results.
 */
const resultRows = Array.from({ length: 20 }, (_, index) => index);

/**
 * The inner box is as tall as all rows together, 20 × 64 = 1280 pixels, which gives the viewport
 * its scroll length. Row 3 sits at 3 × 64 = 192 and holds results 2 × 3 + 1 = 7 and 2 × 3 + 2 = 8;
 * the last row ends with result 40. All rows are rendered, whether in view or not; the relative
 * position makes the box the origin for rows that are placed absolutely.
 */
function LongResults() {
  return (
    <Sample name="CatalogVirtualViewport">
      <Catalog>
        <CatalogVirtualViewport>
          <div style={{ position: "relative", height: resultRows.length * resultRowHeight }}>
            {resultRows.map((row) => (
              <CatalogVirtualRow key={row} style={{ top: row * resultRowHeight }}>
                {[2 * row + 1, 2 * row + 2].map((number) => (
                  <CatalogGridItem
                    key={number}
                    icon={<IconTile>{(size) => <GearIcon size={size} />}</IconTile>}
                    name={`Result ${number}`}
                    description="One of many"
                  />
                ))}
              </CatalogVirtualRow>
            ))}
          </div>
        </CatalogVirtualViewport>
      </Catalog>
    </Sample>
  );
}

const sites = ["Timetables", "Recipes", "Weather"];

function SelectableRows() {
  // Starts with one site chosen, so that both looks of the toggle are visible at once.
  const [chosen, setChosen] = useState<readonly string[]>(["Recipes"]);
  // Makes a new array each time, because React skips an update that gets the same array back. From
  // ["Recipes"], toggling "Weather" gives ["Recipes", "Weather"], and toggling "Recipes" then
  // leaves ["Weather"]. The order is that of choosing, which does no harm since only membership is
  // read.
  const toggle = (site: string) =>
    setChosen(chosen.includes(site) ? chosen.filter((other) => other !== site) : [...chosen, site]);
  // A row offers two actions: the toggle changes the selection, while RowOpener logs the opening.
  // The row's own click goes to openRow, which is shared by all rows and is told no site.
  return (
    <Sample name="RowSelectionToggle">
      <Column>
        {sites.map((site) => (
          <PlainCardRow key={site} className={rowActionsHostClass} onClick={openRow}>
            <RowSelectionToggle
              icon={<GlobeIcon size={16} />}
              selected={chosen.includes(site)}
              aria-label={`Select ${site}`}
              onToggle={() => toggle(site)}
            />
            <RowOpener onOpen={() => gallery.writeLine(`open: ${site}`)}>
              <ListRowTitle>{site}</ListRowTitle>
            </RowOpener>
          </PlainCardRow>
        ))}
      </Column>
    </Sample>
  );
}

function Content() {
  return (
    <>
      <Cards />
      <SelectableRows />
      <Catalogue />
      <LongResults />
    </>
  );
}

export const section: GallerySection = { title: "Pages and catalogues", Content };
