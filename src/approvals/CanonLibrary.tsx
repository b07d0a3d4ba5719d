/*
 * Lists the standing rules from the authority snapshot and, below them, the framework references.
 * The list component holds which document is unfolded, and the cards report clicks back to it.
 * Opening a document or a web address goes through the same function of the authority, so whether
 * an address may be clicked is decided here before it gets there.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import type { CanonDoc, FrameworkRef } from "../../common/authority/authority.js";
import { Button } from "../components/ui/Button.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Icon } from "../components/ui/Icon.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import { LongText } from "../components/ui/LongText.js";
import { Measured } from "../components/ui/Measured.js";
import { emptyStates } from "../lib/emptyStates.js";
import { clipOneLine } from "../lib/shortTexts.js";
import type { Authority } from "./authorityClient.js";

/** Shows the board's standing rules as they were written. */
export function CanonLibrary({ authority }: { authority: Authority }) {
  const { snapshot, open, openCanonFolder } = authority;
  // Holds a single path, so unfolding one document folds the one before it. As it is the path and
  // not a position, the same document stays unfolded when a refresh changes the order.
  const [shownPath, setShownPath] = useState<string | null>(null);
  // Without a snapshot only a placeholder shows, which differs from a snapshot with no documents.
  // The references depend on the snapshot alone and so appear even when there are no rules.
  return (
    <section className="stack canon">
      <h2>Canon library</h2>
      <p className="muted">
        A rule counts only below a heading with <code>##</code>. One that says what not to do leaves
        the dispute to you.
      </p>
      {!snapshot && <div className="awaited" aria-hidden />}
      {snapshot?.canonDocs.length === 0 && (
        <EmptyState
          title={emptyStates.standingRules.title}
          action={
            <Button onClick={() => void openCanonFolder()}>
              {emptyStates.standingRules.action}
            </Button>
          }
        >
          {emptyStates.standingRules.body}
          <br />
          <Measured>{snapshot.canonRoot}</Measured>
        </EmptyState>
      )}
      {snapshot && snapshot.canonDocs.length > 0 && (
        <ul className="rows">
          {snapshot.canonDocs.map((doc) => (
            <CanonDocCard
              key={doc.path}
              doc={doc}
              expanded={doc.path === shownPath}
              onToggle={() => setShownPath(doc.path === shownPath ? null : doc.path)}
              onOpen={() => void open(doc.path)}
            />
          ))}
        </ul>
      )}
      {snapshot && (
        <>
          <h3 className="muted">Framework refs</h3>
          {snapshot.frameworkRefs.length === 0 ? (
            <p className="muted">none registered</p>
          ) : (
            <ul>
              {snapshot.frameworkRefs.map((ref) => (
                <FrameworkRefLine
                  key={`${ref.name} ${ref.url}`}
                  reference={ref}
                  onOpen={() => void open(ref.url)}
                />
              ))}
            </ul>
          )}
        </>
      )}
    </section>
  );
}

/** More than a line of any width can show. */
const LINE_LIMIT = 200;

/**
 * The card keeps no state of its own: expanded comes from the list, and onToggle asks the list to
 * change it.
 */
interface CanonDocProps {
  doc: CanonDoc;
  expanded: boolean;
  onToggle: () => void;
  onOpen: () => void;
}

function CanonDocCard({ doc, expanded, onToggle, onOpen }: CanonDocProps) {
  // The slug stands in for a title that is null or undefined. The clipped title also names the
  // open button, so that screen readers can tell the buttons of several documents apart.
  const title = clipOneLine(doc.title ?? doc.slug, LINE_LIMIT);
  // No tags join to an empty text, which ?? would let through; || turns it into "untagged".
  const tags = clipOneLine(doc.tags.join(" · "), LINE_LIMIT) || "untagged";
  return (
    <li>
      <div className="canon-doc">
        <button type="button" aria-expanded={expanded} onClick={onToggle}>
          <Icon of={expanded ? ChevronDown : ChevronRight} />
          <b>{title}</b>
          <small className="muted">{tags}</small>
        </button>
        <LinkButton aria-label={`open ${title}`} onClick={onOpen}>
          open
        </LinkButton>
      </div>
      {expanded && (
        <Log>
          <LongText text={doc.body} />
        </Log>
      )}
    </li>
  );
}

/**
 * onOpen is offered only for web addresses; for other references it is passed in but never
 * attached.
 */
interface FrameworkRefProps {
  reference: FrameworkRef;
  onOpen: () => void;
}

/**
 * Agents can write these references. A web address opens in the browser; anything else could open a
 * file.
 */
function FrameworkRefLine({ reference: { name, url }, onOpen }: FrameworkRefProps) {
  // Clipped for display alone. The test below looks at the whole url, and the click opens the
  // whole url too.
  const address = clipOneLine(url, LINE_LIMIT);
  return (
    <li className="line">
      <span>{clipOneLine(name, LINE_LIMIT)}</span>
      {/^https?:\/\//i.test(url) ? (
        <LinkButton onClick={onOpen}>{address}</LinkButton>
      ) : (
        <Measured>{address}</Measured>
      )}
    </li>
  );
}
