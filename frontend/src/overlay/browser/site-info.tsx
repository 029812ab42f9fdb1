/*
 * Shows the connection, certificate, cookies and permissions of a site and offers to change the
 * last two. SiteInfo answers the states without data with a short note; otherwise it draws a
 * header and folding sections from the record in its props. The sections hand typed actions to
 * send, which passes them to onAction. Nothing here alters the record, so counts and switches
 * change only when new props arrive. The one state kept here is whether each section is open.
 */
import { msg, plural, t } from "@lingui/core/macro";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { CertificateIcon } from "@phosphor-icons/react/Certificate";
import { CookieIcon } from "@phosphor-icons/react/Cookie";
import { LockSimpleIcon } from "@phosphor-icons/react/LockSimple";
import { SlidersHorizontalIcon } from "@phosphor-icons/react/SlidersHorizontal";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { type ReactNode, useId, useState } from "react";
import styled from "styled-components";
import { dateFormat } from "#shared/locale/date-texts.ts";
import { type MessageDescriptor, translate } from "#shared/locale/i18n.ts";
import type { SiteInfoAction, SiteInfoView } from "#shared/runtime/browser/tab/site-info.ts";
import type { SiteCertificate, SiteInfoRecord } from "#shared/types/browser-engine.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { PassingButton } from "../../components/button/passing-button.tsx";
import { SwitchButton, SwitchKnob } from "../../components/form/switches.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PopoverContentProps } from "../panel-content.ts";
import { PanelNote, PanelTitle } from "./panel-texts.ts";

/**
 * The height is the smaller of 520px and the room that Radix measured for the popover; longer
 * content scrolls.
 */
const Panel = styled.div`
  width: 320px;
  max-width: calc(100vw - 16px);
  max-height: min(520px, var(--radix-popover-content-available-height));
  overflow: hidden auto;
  font-size: ${fontSizes.body}px;
`;

/**
 * The icon has the warning colour unless data-secure is present, whatever value that attribute
 * has.
 */
const Header = styled.header`
  display: flex;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;

  > svg {
    flex: none;
    margin-top: ${spacing.xs}px;
    color: var(--warning);
  }

  &[data-secure] > svg {
    color: var(--success);
  }
`;

/**
 * The arrow is found as the last child, so it must stay last in the row. It turns by
 * aria-expanded, which keeps the look and what is announced in step.
 */
const SectionRow = styled.button.attrs({ type: "button" })`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  padding: ${spacing.md}px ${spacing.xl}px;
  border: 0;
  border-top: 1px solid var(--border);
  outline: none;
  background: transparent;
  color: var(--text-primary);
  font-size: inherit;
  text-align: left;

  &:hover,
  &:focus-visible {
    background: var(--fill-hover);
  }

  svg {
    flex: none;
    color: var(--text-muted);
  }

  svg:last-child {
    transition: rotate 120ms;
  }

  &[aria-expanded="true"] svg:last-child {
    rotate: 90deg;
  }
`;

const SectionName = styled.span`
  flex: 1;
`;

const SectionContent = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.md}px;
  padding: ${spacing.sm}px ${spacing.xl}px ${spacing.lg}px;
`;

const Heading = styled.h3`
  color: var(--text-muted);
  font-size: 11px;
  font-weight: 600;
  text-transform: uppercase;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
`;

const Value = styled.span`
  max-width: 200px;
  color: var(--text-primary);
  ${oneLine}
`;

/**
 * Lifts the 200px limit of Value and takes the free width, which leaves the count and the delete
 * button at the end of the row.
 */
const Domain = styled(Value)`
  flex: 1;
  max-width: none;
`;

const Fingerprint = styled.code`
  color: var(--text-secondary);
  font-size: 11px;
  word-break: break-all;
`;

const Footer = styled.footer`
  padding: ${spacing.md}px;
  border-top: 1px solid var(--border);
`;

/** What a site keeps about the user, what it may do, and who vouches for it. */
export function SiteInfo(props: SiteInfoView & PopoverContentProps) {
  const { onAction, onDismiss } = props;
  // Past this branch TypeScript knows that the record is there. Each state other than "asked" and
  // "known" gets the text about failure.
  if (props.state !== "known") {
    const isAsked = props.state === "asked";
    return (
      <Panel role="status">
        <Header>
          <PanelNote>
            {isAsked ? t`Looking at this site…` : t`What this site keeps could not be read.`}
          </PanelNote>
        </Header>
      </Panel>
    );
  }

  const { isSecure, certificate } = props;
  // Narrows onAction to the actions of this panel, so that a misspelt type does not compile.
  const send = (action: SiteInfoAction) => onAction(action);
  // A false isSecure must become undefined in data-secure. React would write false out as the text
  // "false", the attribute would exist, and the warning icon would take the success colour.
  return (
    <Panel>
      <Header data-secure={isSecure || undefined}>
        {isSecure ? <LockSimpleIcon size={18} weight="fill" /> : <WarningIcon size={18} />}
        <div>
          <PanelTitle>
            {isSecure ? t`Connection is secure` : t`Connection is not secure`}
          </PanelTitle>
          <PanelNote>
            {isSecure
              ? t`Your information is private when sent to this site`
              : t`You should not enter sensitive information on this site`}
          </PanelNote>
        </div>
      </Header>
      {certificate && <CertificateSection certificate={certificate} />}
      <CookieSection site={props} send={send} />
      <PermissionSection site={props} send={send} />
      <Footer>
        <PlainButton
          onClick={() => {
            // The popover is dismissed right after the action is sent, without waiting for a
            // result.
            send({ type: "clearSiteData" });
            onDismiss();
          }}
        >
          {t`Clear cookies and site data`}
        </PlainButton>
      </Footer>
    </Panel>
  );
}

interface SectionProps {
  icon: ReactNode;
  name: string;
  children: ReactNode;
}

/**
 * Begins closed and mounts its children only while open. The id for aria-controls is likewise
 * given only then, since it would otherwise point to an element that does not exist.
 */
function Section({ icon, name, children }: SectionProps) {
  const [isOpen, setOpen] = useState(false);
  const contentId = useId();
  return (
    <section>
      <SectionRow
        aria-expanded={isOpen}
        aria-controls={isOpen ? contentId : undefined}
        onClick={() => setOpen(!isOpen)}
      >
        {icon}
        <SectionName>{name}</SectionName>
        <CaretRightIcon size={12} />
      </SectionRow>
      {isOpen && <SectionContent id={contentId}>{children}</SectionContent>}
    </section>
  );
}

/**
 * The name of the section already tells whether the certificate is valid, so this can be seen
 * without opening it. Lists of organizations are joined with commas; an empty list becomes an
 * empty string, which Fact shows as "N/A".
 */
function CertificateSection({ certificate }: { certificate: SiteCertificate }) {
  const { isValid, subjectName, subject, issuerName, issuer, fingerprint } = certificate;
  const commonName = t`Common name (CN)`;
  const organization = t`Organization (O)`;
  return (
    <Section
      icon={<CertificateIcon size={16} />}
      name={isValid ? t`Certificate is valid` : t`Certificate is not valid`}
    >
      <Heading>{t`Issued to`}</Heading>
      <Fact name={commonName} value={subjectName} />
      <Fact name={organization} value={subject.organizations.join(", ")} />
      <Fact name={t`Organizational unit (OU)`} value={subject.organizationUnits.join(", ")} />
      <Heading>{t`Issued by`}</Heading>
      <Fact name={commonName} value={issuerName} />
      <Fact name={organization} value={issuer.organizations.join(", ")} />
      <Heading>{t`Validity period`}</Heading>
      <Fact name={t`Issued on`} value={dateText(certificate.validStart)} />
      <Fact name={t`Expires on`} value={dateText(certificate.validExpiry)} />
      {fingerprint && (
        <>
          <Heading>{t`SHA-256 fingerprint`}</Heading>
          <Fingerprint>{fingerprint}</Fingerprint>
        </>
      )}
    </Section>
  );
}

/**
 * An empty value reads "N/A" and gets no tooltip. Other values repeat in the tooltip, as the
 * visible text is limited to 200px.
 */
function Fact({ name, value }: { name: string; value: string }) {
  return (
    <Row>
      {name}
      <Value title={value || undefined}>{value || t`N/A`}</Value>
    </Row>
  );
}

/**
 * SiteInfo passes all its props as site; each section takes out the fields it needs.
 */
interface SiteSectionProps {
  site: SiteInfoRecord;
  send(action: SiteInfoAction): void;
}

/**
 * The count in the heading is cookieCount as it was sent, not a sum of the domains listed below.
 */
function CookieSection({ site: { cookieCount, cookieDomains }, send }: SiteSectionProps) {
  // Sorted by name so that the rows do not depend on the order of the record's keys. Keys of an
  // object are unique, so the comparison needs no case for equal names.
  const domains = Object.entries(cookieDomains).sort(([a], [b]) => (a < b ? -1 : 1));
  return (
    <Section
      icon={<CookieIcon size={16} />}
      name={plural(cookieCount, { one: "# cookie in use", other: "# cookies in use" })}
    >
      <PanelNote>
        {t`Cookies and other site data are used to remember you, for example to sign you in or to personalise your experience.`}
      </PanelNote>
      {domains.length === 0 && <Row>{t`No cookies stored`}</Row>}
      {domains.map(([domain, count]) => (
        <Row key={domain}>
          <Domain title={domain}>{domain}</Domain>
          {count}
          <PassingButton
            square
            next="button"
            $variant="plain"
            $size="sm"
            title={t`Delete cookies for ${domain}`}
            onClick={() => send({ type: "deleteDomainCookies", domain })}
          >
            <TrashIcon size={14} />
          </PassingButton>
        </Row>
      ))}
    </Section>
  );
}

/**
 * These are descriptions of messages, translated only when a row is drawn. Calling t here would
 * fix the language at the moment the module loads.
 */
const permissionNames: Record<string, MessageDescriptor | undefined> = {
  camera: msg`Camera`,
  microphone: msg`Microphone`,
  geolocation: msg`Geolocation`,
  media: msg({
    message: "Media",
    comment: "What a web page may use: camera and microphone at once",
  }),
  pointerLock: msg({
    message: "PointerLock",
    comment: "What a web page may do: keep the mouse pointer to itself, as games do",
  }),
  fullscreen: msg`Fullscreen`,
};

function PermissionSection({ site: { permissions }, send }: SiteSectionProps) {
  const entries = Object.entries(permissions);
  // Counts what is no longer "ask": with camera "allow", microphone "deny" and geolocation "ask"
  // the heading says "Permissions (2)". At zero the number is left out.
  const decided = entries.filter(([, value]) => value !== "ask").length;
  return (
    <Section
      icon={<SlidersHorizontalIcon size={16} />}
      name={decided > 0 ? t`Permissions (${decided})` : t`Permissions`}
    >
      {entries.map(([permission, value]) => {
        // A permission without an entry is shown under its raw key instead of being dropped.
        const known = permissionNames[permission];
        const name = known ? translate(known) : permission;
        const isAllowed = value === "allow";
        // "ask" looks switched off like "deny", and pressing either sends "allow". The switch
        // never sends "ask", so an undecided permission cannot be made undecided again from here.
        const next = isAllowed ? "deny" : "allow";
        return (
          <Row key={permission}>
            {name}
            <SwitchButton
              on={isAllowed}
              aria-label={name}
              onClick={() => send({ type: "setPermission", permission, value: next })}
            >
              <SwitchKnob />
            </SwitchButton>
          </Row>
        );
      })}
    </Section>
  );
}

/**
 * Built once for the module and used for both dates of a certificate.
 */
const fullMoment = dateFormat({
  weekday: "long",
  month: "long",
  year: "numeric",
  day: "numeric",
  hour: "numeric",
  minute: "numeric",
  second: "numeric",
});

/**
 * Takes seconds since 1970, while Date counts milliseconds: 86400 becomes 86400000, which is 2
 * January 1970 in UTC.
 */
function dateText(seconds: number): string {
  const date = new Date(seconds * 1000);
  // Zero counts as no date. NaN and numbers beyond the range of Date end here too, so the
  // formatter never gets an invalid date. The empty string becomes "N/A" in Fact.
  if (!seconds || Number.isNaN(date.getTime())) return "";
  return fullMoment(date);
}
