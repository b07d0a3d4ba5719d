/*
 * Stands in for an address without a page: it takes the heading from the path, says that there is
 * nothing here yet and offers a button to the user's work as a way out.
 */
import { useLocation } from "react-router-dom";
import { useGoTo } from "../../lib/goTo.js";
import { pageTitleFor } from "../../lib/pageTitles.js";
import { Button } from "../ui/Button.js";
import { EmptyState } from "../ui/EmptyState.js";
import { Page } from "../ui/Page.js";
import { PageHeader } from "../ui/PageHeader.js";

/** For a place whose page this version doesn't have. */
export function MissingPage() {
  const goTo = useGoTo();
  const { pathname } = useLocation();
  return (
    <Page>
      <PageHeader {...pageTitleFor(pathname)} />
      <EmptyState
        title="This page isn't part of Ostrand yet."
        action={<Button onClick={() => goTo("/ledger")}>Go to My work</Button>}
      />
    </Page>
  );
}
