/*
 * Draws still pictures of made-up websites, picked by a starter's id and optionally filled with a
 * photo. WebsiteMockShell chooses between a desktop and a phone canvas, then hands the image to
 * the matching site. A site passes it either to Page, which lays it darkened behind everything, or
 * to Picture, which confines it to a box; Software uses no photo. Since most shapes treat unknown
 * props as styles, Page and Picture take the image out before passing the rest on.
 */
import { t } from "@lingui/core/macro";
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { ExportIcon } from "@phosphor-icons/react/Export";
import { HandbagIcon } from "@phosphor-icons/react/Handbag";
import { HeartIcon } from "@phosphor-icons/react/Heart";
import type { ComponentType } from "react";
import { Photo } from "../example-card.tsx";
import { Canvas, Dot, Pill, Row, type ShapeProps, Spread, Stack, Text } from "./mock-parts.tsx";

interface SiteProps {
  image?: string;
}

const serif = "Georgia, serif";
/**
 * Thicker than the one-pixel outline of the shared parts because these canvases shrink far more.
 * In a container 180 pixels high a 720 canvas is scaled to a quarter, which leaves half a pixel of
 * this line.
 */
const outline = "2px solid currentcolor";
/**
 * Sites listed here are drawn on the tall 460 by 844 canvas, so their layout must be made for that
 * width.
 */
const phoneSites = ["rentalhome", "skinbrand"];

/**
 * Ids are matched exactly. Software takes no props and still fits the type, as a function may
 * ignore what it is given.
 */
const sites: Partial<Record<string, ComponentType<SiteProps>>> = {
  archfirm: Architects,
  rentalhome: Rental,
  skinbrand: Skincare,
  chefstable: Restaurant,
  saashero: Software,
  plumber: Plumber,
  calmstudio: Studio,
  flowerstall: Florist,
};

/**
 * A phone canvas is narrower than a wide card, so a blurred, darkened copy of the photo fills the
 * sides. Blurring fades a picture towards its edges, and the 1.2 scale pushes those edges outward.
 * Without an image the sides stay as the card has them.
 */
export function WebsiteMockShell({ id, image }: SiteProps & { id: string }) {
  const isPhone = phoneSites.includes(id);
  // Undefined for an id without an entry; the canvas is then rendered empty, with no fallback
  // site.
  const Site = sites[id];
  return (
    <>
      {isPhone && image && (
        <Photo src={image} style={{ filter: "blur(8px) brightness(0.55)", scale: 1.2 }} />
      )}
      <Canvas $width={isPhone ? 460 : 1280} $height={isPhone ? 844 : 720}>
        {Site && <Site image={image} />}
      </Canvas>
    </>
  );
}

/**
 * The photo comes before the children so that they are drawn over it, and it is dimmed to 70%
 * brightness to keep the default white text readable. Styles from the caller replace the defaults.
 */
function Page({ image, children, ...style }: SiteProps & ShapeProps) {
  return (
    <Stack height="100%" padding={56} fontSize={24} color="white" {...style}>
      {image && <Photo src={image} style={{ filter: "brightness(0.7)" }} />}
      {children}
    </Stack>
  );
}

/**
 * Hidden overflow clips the photo to the box, rounded corners included. Without an image the box
 * keeps its size, so the layout around it does not shift.
 */
function Picture({ image, children, ...style }: SiteProps & ShapeProps) {
  return (
    <Stack overflow="hidden" {...style}>
      {image && <Photo src={image} />}
      {children}
    </Stack>
  );
}

/**
 * Labels are used as React keys, so they must differ from one another in every language.
 */
function Links({ labels }: { labels: string[] }) {
  return (
    <Row gap={36}>
      {labels.map((label) => (
        <Text key={label}>{label}</Text>
      ))}
    </Row>
  );
}

function Wordmark(props: ShapeProps) {
  return <Text fontSize={36} fontWeight={700} {...props} />;
}

/**
 * The size follows the surrounding text: 24 on a default Page gives 20.4 pixels, and 21 on the
 * phone pages gives 17.85.
 */
function Kicker(props: ShapeProps) {
  return <Text fontSize="0.85em" letterSpacing={3} textTransform="uppercase" {...props} />;
}

/**
 * Canvas turns wrapping off, so it is turned on again here; otherwise a long headline would run
 * out of the picture in one line.
 */
function Headline(props: ShapeProps) {
  return <Text fontSize={88} lineHeight={1.05} whiteSpace="normal" {...props} />;
}

/**
 * The larger bottom padding lifts the text block: on the 720 canvas it ends at 720 - 140 = 580.
 */
function Architects({ image }: SiteProps) {
  return (
    <Page image={image} justifyContent="space-between" paddingBottom={140}>
      <Spread>
        <Wordmark>Halden Works</Wordmark>
        <Links labels={[t`Projects`, t`Studio`, t`Journal`, t`Contact`]} />
        <Pill border={outline}>{t`Start a project`}</Pill>
      </Spread>
      <Stack width={620}>
        <Kicker>{t`Architecture · Bergen`}</Kicker>
        <Headline>{t`Rooms made of light`}</Headline>
        <Text>{t`Houses that belong where they stand.`}</Text>
        <Row gap={28}>
          <Pill background="white" color="#222">{t`See our work`}</Pill>
          <Text textDecoration="underline">{t`Our process`}</Text>
        </Row>
      </Stack>
    </Page>
  );
}

function Rental({ image }: SiteProps) {
  // Holds the size that Dot requires together with a style, so one spread sets up all three round
  // buttons.
  const round = { size: 48, background: "white" };
  // The white sheet moves up 28 pixels over the photo to show its rounded corners. The photo's
  // bottom padding of 48 leaves the pager dots 20 pixels clear of the sheet. Among the dots, 0 is
  // falsy and so becomes the larger, fully opaque one that marks the current picture.
  return (
    <Page padding={0} gap={0} background="white" color="#222" fontSize={21}>
      <Picture image={image} height={440} padding="28px 24px 48px" justifyContent="space-between">
        <Row>
          <Dot {...round} marginRight="auto">
            <CaretLeftIcon />
          </Dot>
          <Dot {...round}>
            <ExportIcon />
          </Dot>
          <Dot {...round}>
            <HeartIcon />
          </Dot>
        </Row>
        <Row justifyContent="center">
          {[0, 1, 2, 3, 4].map((dot) => (
            <Dot key={dot} size={dot ? 8 : 12} background="white" opacity={dot ? 0.6 : 1} />
          ))}
        </Row>
      </Picture>
      <Stack flex={1} marginTop={-28} padding={28} borderRadius={28} background="white">
        <Wordmark>Casa Miravela</Wordmark>
        <Text>{t`Above the bay, Algarve`}</Text>
        <Text color="#777">{t`6 guests · 3 bedrooms · Sea view`}</Text>
        <Text>★ 4.96 · {t`128 reviews`}</Text>
        <Row marginTop={16}>
          <Dot size={56} background="#f0b48a" />
          <Stack gap={0}>
            <b>Inês</b>
            <Text color="#777">{t`Hosting for 7 years`}</Text>
          </Stack>
        </Row>
      </Stack>
      <Spread padding={28} borderTop="1px solid #ddd">
        <b>€240 {t`a night`}</b>
        <Pill background="#e4572e" color="white">{t`Reserve`}</Pill>
      </Spread>
    </Page>
  );
}

function Skincare({ image }: SiteProps) {
  const clay = "#a65f43";
  // The bag counter is positioned absolutely against the Dot around it, which is itself position:
  // relative. The thumbnail borders double as keys: "none" and "0" both draw no border but are
  // different strings. The outlined 30 ml pill agrees with the size in the line above the product
  // name.
  return (
    <Page padding={24} background="#faf4ec" color="#3a2a22" fontSize={21}>
      <Spread>
        <Dot size={48} background="white">
          <CaretLeftIcon />
        </Dot>
        <Wordmark fontFamily={serif}>Oruna</Wordmark>
        <Dot size={48} background="white">
          <HandbagIcon />
          <Dot
            size={22}
            position="absolute"
            right={-4}
            background={clay}
            color="white"
            fontSize={14}
          >
            2
          </Dot>
        </Dot>
      </Spread>
      <Picture image={image} flex={1} borderRadius={24} />
      <Row>
        {[outline, "none", "0"].map((border) => (
          <Picture
            key={border}
            image={image}
            width={72}
            height={72}
            borderRadius={12}
            border={border}
          />
        ))}
      </Row>
      <Kicker>{t`Evening ritual`} · 30 ml</Kicker>
      <Wordmark fontFamily={serif}>{t`Quiet Serum`}</Wordmark>
      <Text>★★★★★ {t`412 reviews`}</Text>
      <Row>
        {["15 ml", "30 ml", "50 ml"].map((size) => (
          <Pill key={size} flex={1} background="white" border={size === "30 ml" ? outline : 0}>
            {size}
          </Pill>
        ))}
      </Row>
      <Spread marginTop={16}>
        <Wordmark>$48</Wordmark>
        <Pill background={clay} color="white">{t`Add to bag`}</Pill>
      </Spread>
    </Page>
  );
}

function Restaurant({ image }: SiteProps) {
  // Equal outer columns keep the name centred although the links and the button differ in width.
  // "Menu" carries a context so that translators get it as a separate entry from any other use of
  // the word.
  return (
    <Page image={image} justifyContent="space-between" fontFamily={serif}>
      <Row display="grid" gridTemplateColumns="1fr auto 1fr">
        <Links labels={[t({ message: "Menu", context: "restaurant" }), t`Story`, t`Visit`]} />
        <Wordmark>Ember & Rye</Wordmark>
        <Pill border={outline} justifySelf="end">{t`Reserve`}</Pill>
      </Row>
      <Stack alignItems="center" gap={24}>
        <Kicker>{t`Dinner · Wednesday to Saturday`}</Kicker>
        <Headline>{t`A seat at the fire`}</Headline>
        <Pill border={outline}>{t`Book a table`}</Pill>
        <Text marginTop={24}>{t`Twelve seats · Seven courses · One fire`}</Text>
      </Stack>
    </Page>
  );
}

function Software() {
  const violet = "#7c5cff";
  // The row of pale bars consists of pills without text, standing in for customer logos. Their
  // widths are also their keys, so no two may be equal.
  return (
    <Page background="radial-gradient(at 50% 0, #39277f, #0d0b1a 70%)">
      <Spread>
        <Row>
          <Dot size={36} borderRadius={8} background={violet} />
          <Wordmark>Plotwise</Wordmark>
        </Row>
        <Links labels={[t`Product`, t`Pricing`, t`Customers`, t`Docs`]} />
        <Row>
          {t`Sign in`}
          <Pill background={violet}>{t`Start free`}</Pill>
        </Row>
      </Spread>
      <Stack flex={1} alignItems="center" justifyContent="center" gap={28}>
        <Pill background="#fff2">{t`New: timelines`}</Pill>
        <Headline fontSize={72} fontWeight={700}>{t`Plans that keep up with you`}</Headline>
        <Text opacity={0.7}>{t`One roadmap that updates as your team ships.`}</Text>
        <Row>
          <Pill background={violet}>{t`Start free`}</Pill>
          <Pill border={outline}>{t`See a demo`}</Pill>
        </Row>
        <Row gap={40} marginTop={24}>
          {[110, 140, 90, 130, 100].map((width) => (
            <Pill key={width} width={width} background="#fff3" />
          ))}
        </Row>
      </Stack>
    </Page>
  );
}

function Plumber({ image }: SiteProps) {
  // Page has no padding here so that the photo can reach the edges; the header and the text column
  // bring their own. Stretch replaces the centring that Row sets by default, which gives the
  // Picture its height, as it has no content of its own.
  return (
    <Page padding={0} gap={0} background="#12294d">
      <Spread padding="32px 56px">
        <Wordmark>Brightpipe</Wordmark>
        <Links labels={[t`Services`, t`Prices`, t`Reviews`]} />
        <Pill background="#ffc93c" color="#12294d">{t`Book now`}</Pill>
      </Spread>
      <Row flex={1} gap={0} alignItems="stretch">
        <Stack width="50%" padding={56} gap={24} whiteSpace="normal">
          <Kicker color="#ffc93c">{t`North Leeds · since 1998`}</Kicker>
          <Headline fontSize={72} fontWeight={700}>{t`Fixed right, the first time`}</Headline>
          <Text>{t`Same-day repairs at a price agreed up front.`}</Text>
        </Stack>
        <Picture image={image} width="50%" />
      </Row>
    </Page>
  );
}

function Studio({ image }: SiteProps) {
  // With only two children, space-between puts the header at the top and the headline at the
  // bottom, 150 pixels above the edge. The width of 680 decides where the headline wraps.
  return (
    <Page image={image} justifyContent="space-between" paddingBottom={150} fontFamily={serif}>
      <Spread>
        <Wordmark>Stillmere</Wordmark>
        <Links labels={[t`Classes`, t`Teachers`, t`Visit`]} />
      </Spread>
      <Headline width={680}>{t`Come back to your breath`}</Headline>
    </Page>
  );
}

function Florist({ image }: SiteProps) {
  // Centring the children stops them from stretching, so the Picture has to ask for its full
  // width; flex then gives it the height left under the links. Its margin of 20 adds to the gap of
  // half an em, 12 pixels at size 24, for 32 in all.
  return (
    <Page alignItems="center" background="#fbeeea" color="#24452f" fontFamily={serif}>
      <Wordmark fontSize={64}>Posy Lane</Wordmark>
      <Links labels={[t`Bouquets`, t`Weddings`, t`Contact`]} />
      <Picture image={image} flex={1} width="100%" marginTop={20} />
    </Page>
  );
}
