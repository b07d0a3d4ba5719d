/*
 * Puts together the page about a board's rules from three independent sources: the board store,
 * the guard settings and the authority record. The outer component only decides whether there is a
 * board and a bridge to work with; the inner one reads the sources and passes them down to the
 * panels. Each source can fail by itself, so errors are shown beside whatever the others
 * delivered.
 */
import { RefreshCw } from "lucide-react";
import type { TavrinBridge } from "../../common/bridge.js";
import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";
import { boardReadProblems } from "../board/boardStatus.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { PageLink } from "../components/ui/PageLink.js";
import { Split } from "../components/ui/Split.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useFirstRead } from "../lib/pageSurface.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { CanonLibrary } from "./CanonLibrary.js";
import { Disputes } from "./Disputes.js";
import { GovernedEditorsPanel } from "./GovernedEditorsPanel.js";
import { GuardActivityPanel } from "./GuardActivityPanel.js";
import { GuardRulesPanel } from "./GuardRulesPanel.js";
import { useAuthority } from "./useAuthority.js";
import { useGuardSettings } from "./useGuardSettings.js";
import "./approvalsPage.css";

/**
 * The rules above a board's agents: the guard's rules, the standing rules and the operator's
 * rulings.
 */
export function ApprovalsPage() {
  const folderPath = useBoard((board) => board.folderPath);
  const bridge = getTavrinBridge();
  if (folderPath === null || !bridge) return <WithoutBoard />;
  // The key resets everything that was typed or started on another board.
  return <BoardApprovals key={folderPath} bridge={bridge} folderPath={folderPath} />;
}

/**
 * Also stands in when the bridge is missing, although a folder may be known then.
 */
function WithoutBoard() {
  const refresh = useBoard((board) => board.refresh);
  return (
    <Page>
      <BoardWriteBlockedBanner folderPath={null} trigger={null} onCleared={() => void refresh()} />
      <p>
        Connect a board folder first. <PageLink to="/">Go back</PageLink>.
      </p>
    </Page>
  );
}

/**
 * The folder can't change during the life of this component, because its parent uses the path as
 * the key. State in the hooks below therefore belongs to one board.
 */
function BoardApprovals({ bridge, folderPath }: { bridge: TavrinBridge; folderPath: string }) {
  const ops = useBoard((board) => board.opsSnapshot);
  const error = useBoard((board) => board.error);
  const opsError = useBoard((board) => board.opsError);
  const loading = useBoard((board) => board.isLoading);
  const refreshBoard = useBoard((board) => board.refresh);
  const guard = useGuardSettings(bridge, folderPath);
  const authority = useAuthority(bridge, folderPath);
  // True only until the first snapshot arrives. A later refresh still has the old snapshot to
  // show, so it doesn't count as a first read.
  useFirstRead(authority.reading && authority.snapshot === null);

  // Reads all three sources again, since a cleared block or a repaired board can affect each of
  // them. None waits for another, so a slow read doesn't hold up the rest. The Refresh button in
  // the header reads the authority record alone.
  const retry = () => {
    void refreshBoard();
    void authority.refresh();
    void guard.refresh();
  };
  // If the record was only busy, the last snapshot is still there and still valid.
  const readFailed = error !== null || (opsError !== null && ops === null);
  // Bundled because both panels on the left need the same three values. With an opsError and an
  // older snapshot, readFailed is false and the panels go on showing that snapshot; with an
  // opsError and no snapshot, or with any board error, it is true.
  const reads = { ops, readFailed, loading };
  // The banner gets one trigger, and opsError goes before error when both are set. The list of
  // problems below it gets both. Further down, the authority's error and status are separate, so a
  // failure and a message can be shown together.
  return (
    <Page className="approvals">
      <PageHeader
        {...pageTitleFor("/authority")}
        actions={
          <Button kind="quiet" icon={RefreshCw} onClick={() => void authority.refresh()}>
            Refresh
          </Button>
        }
      />
      <BoardWriteBlockedBanner
        folderPath={folderPath}
        trigger={opsError ?? error}
        onCleared={retry}
      />
      {boardReadProblems({
        ...{ error, opsError, eventChain: ops?.eventChain },
        notTakenIn: ops?.signalIngest.notTakenIn,
      }).map((message) => (
        <UserMessageView key={message.headline} message={message} onAction={retry} />
      ))}
      <Split className="guard">
        <div className="stack happened">
          <GuardActivityPanel {...reads} guard={guard} />
          <GovernedEditorsPanel {...reads} />
        </div>
        <GuardRulesPanel guard={guard} boardReadFailed={readFailed} />
      </Split>
      <p className="muted preface">
        When agents disagree, the dispute is settled against your standing rules and prior
        decisions; anything else is escalated to you. Verdicts are hash-chained and become precedent
        for future disputes.
      </p>
      <div className="settling">
        <div className="told">
          {authority.error && (
            <Banner tone="alarm" role="alert">
              <p>{authority.error}</p>
            </Banner>
          )}
          {authority.status && (
            <Banner role="status">
              <p>{authority.status}</p>
            </Banner>
          )}
        </div>
        <Split>
          <CanonLibrary authority={authority} />
          <Disputes authority={authority} />
        </Split>
      </div>
    </Page>
  );
}
