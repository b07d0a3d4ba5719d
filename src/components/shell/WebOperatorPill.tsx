/*
 * Shows the account button and its menu in a browser. Signing out and removing the work share one
 * function, and at most one of them is offered, depending on whether the session is signed in. The
 * function asks in a dialog first if there is work to lose.
 */
import { useState } from "react";
import { DOCS_URL, isSet } from "../../../common/product.js";
import { AccountMenu } from "../../account/AccountMenu.js";
import { creditsMeter, useCreditsWallet } from "../../account/credits.js";
import { useHeldWork } from "../../account/heldWork.js";
import { webOperatorIdentity } from "../../account/operatorIdentity.js";
import { RemoveWorkDialog } from "../../account/RemoveWorkDialog.js";
import { removeWork, useWebSession } from "../../account/webSession.js";
import { useGoTo } from "../../lib/goTo.js";
import { useThemePreference } from "../../lib/theme.js";
import { operatorButton } from "./OperatorPill.js";

/** The same for a browser, where signing out deletes the only copy of the work. */
export function WebOperatorPill({ collapsed }: { collapsed: boolean }) {
  const goTo = useGoTo();
  // Before signing in, removal is offered if there is work or an owner. With neither, there is
  // nothing to remove and the menu gets no handler.
  const { owner, isSignedIn } = useWebSession();
  const [theme, setTheme] = useThemePreference();
  const { wallet } = useCreditsWallet();
  const work = useHeldWork();
  const [isAsking, setAsking] = useState(false);
  const operator = webOperatorIdentity(owner, isSignedIn);
  // Without held work nothing would be lost, so removal starts at once and the dialog stays
  // closed.
  const remove = () => (work ? setAsking(true) : removeWork());
  return (
    <>
      <AccountMenu
        trigger={operatorButton(operator, collapsed)}
        operator={operator}
        credits={creditsMeter(wallet)}
        theme={theme}
        onSetTheme={setTheme}
        onSettings={() => goTo("/settings")}
        onDocs={
          isSet(DOCS_URL) ? () => void window.open(DOCS_URL, "_blank", "noopener") : undefined
        }
        onSignOut={isSignedIn ? remove : undefined}
        onRemoveWork={!isSignedIn && (work || owner !== null) ? remove : undefined}
      />
      <RemoveWorkDialog open={isAsking} onClose={() => setAsking(false)} />
    </>
  );
}
