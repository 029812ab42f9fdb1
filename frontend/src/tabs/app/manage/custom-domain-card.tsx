/*
 * Lets a user connect a host name to a live app and then watch over that connection. All state
 * sits in one `AppDomain`, which selects the view: a notice for an obstacle, a form while there is
 * no host name, or else the connected card with its status and DNS records. Clicks and typing call
 * methods of the store, and the observers redraw from its fields. `running` names the operation
 * under way and holds back the controls that would start another.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { LinkIcon } from "@phosphor-icons/react/Link";
import { LinkBreakIcon } from "@phosphor-icons/react/LinkBreak";
import { observer } from "mobx-react-lite";
import type { FormEvent, ReactNode } from "react";
import styled from "styled-components";
import { SERVICE_APP_DOMAIN } from "#shared/build-settings/public-addresses.ts";
import type { AppDomain, DnsRecord } from "#shared/runtime/apps/app-tab/live/app-domain.ts";
import { PrimaryButton } from "../../../components/button/button.tsx";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { Card, CardDivider } from "../../../components/page/card.ts";
import { PageDescription } from "../../../components/page/page-text.ts";
import { StateDot } from "../../../components/status/state-dot.tsx";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { cardPadding, fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { SimpleTooltip } from "../../../components/tooltip/simple-tooltip.tsx";
import { CardHeaderRow, EmptyNotice } from "./card-parts.tsx";

/**
 * Indexed by `status.tone`, so each tone that a status can have needs an entry here.
 */
const colors = { green: "var(--success)", yellow: "var(--warning)", red: "var(--error)" };

/**
 * Turns the caret of whichever button inside carries `aria-expanded`. `ExpandButton` brings its
 * own wrapper of this kind, so the caret also turns in the card for a new domain, which has no
 * other actions around it.
 */
const Actions = styled.div`
  display: flex;
  gap: ${spacing.sm}px;

  [aria-expanded] svg {
    transition: transform 120ms;
  }

  [aria-expanded="true"] svg {
    transform: rotate(180deg);
  }
`;

const Body = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
  padding: ${cardPadding};
`;

const AddForm = styled.form`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${cardPadding};

  & > button {
    flex: none;
  }
`;

const HostLink = styled.button`
  padding: 0;
  border: 0;
  background: none;
  color: inherit;
  font: inherit;
  text-align: start;

  &:is(:hover, :focus-visible) {
    text-decoration: underline;
  }
`;

/**
 * With a fixed layout the column widths don't depend on the texts: the first column keeps its set
 * width and the other two share the rest. Long record values would otherwise stretch the table and
 * never be cut.
 */
const Table = styled.table`
  width: 100%;
  border: 1px solid var(--border);
  border-collapse: collapse;
  font-size: ${fontSizes.small}px;
  table-layout: fixed;

  :is(th, td) {
    padding: ${spacing.field}px ${spacing.md}px;
    border-bottom: 1px solid var(--border);
    text-align: start;

    &:first-child {
      width: 64px;
    }
  }

  th {
    color: var(--text-muted);
    font-weight: 500;
  }
`;

/**
 * A flex item doesn't shrink below its content by default; `min-width: 0` lifts that, so a long
 * value leaves room for the copy button beside it.
 */
const Cut = styled.div`
  flex: 1;
  min-width: 0;
  user-select: text;
  ${oneLine}
`;

const Value = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
`;

/** Such a service is reached by no name that somebody could own. */
const isLocal = SERVICE_APP_DOMAIN.endsWith(".localhost");

/** Connects a host name of the user's own with a released app. */
export const CustomDomainCard = observer(function CustomDomainCard(props: { domain: AppDomain }) {
  const { domain } = props;
  // The obstacle is checked first, so while there is one it hides even a host name that is already
  // connected.
  if (domain.obstacle) return <EmptyNotice text={domain.obstacle} />;
  return domain.hostname ? <ConnectedDomain domain={domain} /> : <NewDomain domain={domain} />;
});

/**
 * During an operation the field is read-only and not disabled, so it keeps the focus and its text
 * can still be selected. The submit button follows `canAdd`, and its wording changes just for the
 * "add" operation.
 */
const NewDomain = observer(function NewDomain({ domain }: { domain: AppDomain }) {
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void domain.add();
  };
  return (
    <Card>
      <CardHeaderRow
        icon={<LinkIcon size={18} />}
        title={t`Add a custom domain`}
        subtitle={
          isLocal
            ? t`Names that end in ".localhost" can lead to this live app, on this computer only.`
            : t`Point a hostname at this live app. You will add DNS records at your provider next.`
        }
        actions={<ExpandButton domain={domain} />}
      />
      {domain.isExpanded && (
        <>
          <CardDivider />
          <AddForm onSubmit={submit}>
            <TextInput
              aria-label={t`Custom domain`}
              autoCapitalize="off"
              autoComplete="off"
              spellCheck={false}
              placeholder={isLocal ? "app.localhost" : "app.example.com"}
              readOnly={domain.running !== null}
              aria-disabled={domain.running !== null}
              value={domain.hostnameDraft}
              onChange={({ target }) => domain.setHostnameDraft(target.value)}
            />
            <PrimaryButton type="submit" disabled={!domain.canAdd}>
              {domain.running === "add" ? t`Adding…` : t`Add domain`}
            </PrimaryButton>
          </AddForm>
        </>
      )}
    </Card>
  );
});

const ConnectedDomain = observer(function ConnectedDomain({ domain }: { domain: AppDomain }) {
  // `hostname` is the text of the title, whereas `activeHostname` decides whether that title is a
  // link and whether the open button exists. A host name that isn't active yet therefore shows as
  // plain text.
  const { activeHostname, dnsRecords, hostname, isExpanded, running, status } = domain;
  // Chooses how the same description is presented in the unfolded part: as a field error after a
  // failure, as ordinary text otherwise. DNS records are listed in both cases.
  const hasFailed = domain.row?.status === "error";
  return (
    <Card role="group" aria-label={hostname ?? undefined}>
      <CardHeaderRow
        icon={
          <StateDot color={colors[status.tone]} label={status.description} pulses={status.pulses} />
        }
        title={
          activeHostname ? (
            <HostLink type="button" onClick={() => domain.open()}>
              {hostname}
            </HostLink>
          ) : (
            hostname
          )
        }
        subtitle={status.label}
        actions={
          <Actions>
            {activeHostname && (
              <DomainButton label={t`Open domain`} onClick={() => domain.open()}>
                <ArrowSquareOutIcon />
              </DomainButton>
            )}
            <DomainButton
              label={running === "check" ? t`Checking…` : t`Check status`}
              isBusy={running !== null}
              onClick={() => void domain.check()}
            >
              <ArrowClockwiseIcon />
            </DomainButton>
            <DomainButton
              label={t`Disconnect domain`}
              isBusy={running !== null}
              onClick={() => void domain.remove()}
            >
              <LinkBreakIcon />
            </DomainButton>
            <ExpandButton domain={domain} />
          </Actions>
        }
      />
      {isExpanded && (
        <>
          <CardDivider />
          <Body>
            {hasFailed ? (
              <FieldError>{status.description}</FieldError>
            ) : (
              <PageDescription>{status.description}</PageDescription>
            )}
            {dnsRecords.length > 0 && <DnsTable domain={domain} />}
          </Body>
        </>
      )}
    </Card>
  );
});

/**
 * Not an observer itself: `ConnectedDomain` reads `dnsRecords` too, and its redraw brings this
 * table along. Texts that may be cut carry a tooltip with the full value, and the copy button
 * passes the whole record to the store.
 */
function DnsTable({ domain }: { domain: AppDomain }) {
  return (
    <Table>
      <thead>
        <tr>
          <th>{t`Type`}</th>
          <th>{t`Host`}</th>
          <th>{t`Value`}</th>
        </tr>
      </thead>
      <tbody>
        {domain.dnsRecords.map((record) => (
          <tr key={record.id}>
            <td>
              <SimpleTooltip content={purposeText(record)}>
                <strong>{record.type}</strong>
              </SimpleTooltip>
            </td>
            <td>
              <SimpleTooltip content={record.name}>
                <Cut>{record.name}</Cut>
              </SimpleTooltip>
            </td>
            <td>
              <Value>
                <SimpleTooltip content={record.value}>
                  <Cut>{record.value}</Cut>
                </SimpleTooltip>
                <DomainButton label={t`Copy DNS value`} onClick={() => domain.copyValue(record)}>
                  <CopyIcon />
                </DomainButton>
              </Value>
            </td>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

/**
 * A purpose other than "ownership" and "acme" is worded as traffic, so a further kind of record
 * would need its own case here.
 */
function purposeText({ purpose }: DnsRecord): string {
  if (purpose === "ownership") return t`Ownership`;
  return purpose === "acme" ? t`Certificate` : t`Traffic`;
}

/**
 * Shared by the form and the connected card. The open or folded state is kept in the `AppDomain`,
 * not in the button, because the card around it needs it to decide whether its body is drawn.
 */
const ExpandButton = observer(function ExpandButton({ domain }: { domain: AppDomain }) {
  const { isExpanded } = domain;
  return (
    <Actions>
      <IconButton
        $size="sm"
        aria-expanded={isExpanded}
        aria-label={isExpanded ? t`Collapse domains` : t`Expand domains`}
        onClick={() => domain.toggleExpanded()}
      >
        <CaretDownIcon />
      </IconButton>
    </Actions>
  );
});

interface DomainButtonProps {
  label: string;
  isBusy?: boolean;
  onClick(): void;
  children: ReactNode;
}

/**
 * A busy button gets `aria-disabled` and not `disabled`, so it can still be focused and show its
 * tooltip. That attribute doesn't stop clicks, hence the check of `isBusy` in the handler; left
 * undefined, it lets them through.
 */
function DomainButton({ label, isBusy, children, onClick }: DomainButtonProps) {
  return (
    <SimpleTooltip content={label}>
      <IconButton
        $size="sm"
        aria-label={label}
        aria-disabled={isBusy}
        onClick={() => isBusy || onClick()}
      >
        {children}
      </IconButton>
    </SimpleTooltip>
  );
}
