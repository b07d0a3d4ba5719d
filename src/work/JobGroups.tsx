/*
 * Lays out the cards in one section for each group, with a heading, the full count and the rows
 * that `rowOf` makes. Which groups are expanded and whether parked tasks are shown is state of
 * this component, so it is lost when the list is unmounted. Parking stale tasks takes two steps:
 * the menu fixes the list, and a confirmation hands that same list to `onParkStale`.
 */
import { Ellipsis } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Mark } from "../components/ui/Mark.js";
import { Menu, MenuItem } from "../components/ui/Menu.js";
import { moveBetweenRows, Rows } from "../components/ui/Rows.js";
import type { JobCardState } from "../lanes/ledger/jobState.js";
import { countNoun } from "../lib/shortTexts.js";
import {
  type JobCard,
  type JobCardGroup,
  jobMarks,
  jobStateDefinition,
  limitCards,
} from "./jobCards.js";

interface Props {
  groups: readonly JobCardGroup[];
  /** Tasks outside of any project on which nothing has happened for a long time. */
  stale: readonly JobCard[];
  /**
   * Its results are rendered as a list, so each must carry its own key.
   */
  rowOf: (card: JobCard) => ReactNode;
  onParkStale: (cards: readonly JobCard[]) => void;
}

/** The cards, grouped by who has to act next. The arrow keys move through all groups. */
export function JobGroups({ groups, stale, rowOf, onParkStale }: Props) {
  // Groups are only added here, never removed. The click makes a new Set, because React skips the
  // update if it gets the same object again.
  const [expanded, setExpanded] = useState<ReadonlySet<JobCardState>>(new Set());
  const [isParkedShown, setIsParkedShown] = useState(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the focus is on the rows inside, which pass on the keys
    <div className="job-groups" onKeyDown={(event) => moveBetweenRows(event, { wrap: true })}>
      {groups.map(({ state, label, cards }) => {
        // Parked tasks start hidden, but their heading and count stay visible beside the "show"
        // link.
        const isHidden = state === "parked" && !isParkedShown;
        // The count in the heading comes from `cards`, not from `shown`, so it doesn't change when
        // a long group is cut.
        const { shown, hidden } = limitCards(cards, expanded.has(state));
        return (
          <section key={state} aria-labelledby={groupId(state)}>
            <header>
              <Mark state={jobMarks[state]} />
              <h2 id={groupId(state)} tabIndex={-1} title={jobStateDefinition(state)}>
                {label}
              </h2>
              <span className="muted">{cards.length}</span>
              {state === "needs-you" && stale.length > 0 && (
                <StaleMenu stale={stale} onPark={onParkStale} />
              )}
              {state === "parked" && (
                <LinkButton
                  aria-expanded={isParkedShown}
                  onClick={() => setIsParkedShown(!isParkedShown)}
                >
                  {isParkedShown ? "hide" : "show"}
                </LinkButton>
              )}
            </header>
            {!isHidden && <Rows raised={state === "needs-you"}>{shown.map(rowOf)}</Rows>}
            {!isHidden && hidden > 0 && (
              <Button kind="quiet" small onClick={() => setExpanded(new Set([...expanded, state]))}>
                Show all {cards.length}
              </Button>
            )}
          </section>
        );
      })}
    </div>
  );
}

/**
 * Links each section to its heading by `aria-labelledby`, which gives the region its name. Both
 * places must take the id from here.
 */
export function groupId(state: JobCardState): string {
  return `group-${state}`;
}

/**
 * Parks exactly the tasks that were counted when the operator was asked, even if the list changes
 * meanwhile.
 */
function StaleMenu({
  stale,
  onPark,
}: {
  stale: readonly JobCard[];
  onPark: (cards: readonly JobCard[]) => void;
}) {
  // Null until the menu item is chosen. After that it holds the array of that moment: if 3 were
  // counted and a fourth becomes stale, the button still says 3 and parks those 3. The choice is
  // lost if the group or its last stale task goes away, as this component is then unmounted.
  const [counted, setCounted] = useState<readonly JobCard[] | null>(null);
  if (counted) {
    return (
      <span className="line end">
        <Button
          small
          onClick={() => {
            // Closes the question first. `counted` is a constant of this render, so the next call
            // still gets the list.
            setCounted(null);
            onPark(counted);
          }}
        >
          Park {counted.length} stale — confirm
        </Button>
        <Button kind="quiet" small onClick={() => setCounted(null)}>
          Keep
        </Button>
      </span>
    );
  }
  // Choosing the item parks nothing yet. It only replaces the menu by the two buttons above.
  return (
    <Menu
      trigger={
        <Button
          kind="quiet"
          small
          icon={Ellipsis}
          className="end"
          aria-label="More actions for Needs you"
          title="More actions"
        />
      }
    >
      <MenuItem
        hint={`Park ${countNoun(stale.length, "task")} (no working notes) with no activity for 7+ days — a chain-recorded DEFERRED on each; starting one again un-parks it.`}
        onSelect={() => setCounted(stale)}
      >
        Park stale ({stale.length})
      </MenuItem>
    </Menu>
  );
}
