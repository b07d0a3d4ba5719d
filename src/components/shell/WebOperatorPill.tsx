import { useState } from "react";
import { DOCS_URL, isSet } from "../../../common/product.js";
import { AccountMenu } from "../../account/AccountMenu.js";
import { creditsMeter, useCreditsWallet } from "../../account/credits.js";
import { webOperatorIdentity } from "../../account/operatorIdentity.js";
import { signOutOfBrowser, useWebSession } from "../../account/webSession.js";
import { useGoTo } from "../../lib/goTo.js";
import { countNoun } from "../../lib/shortTexts.js";
import { useThemePreference } from "../../lib/theme.js";
import { useProjects } from "../../project/projectsStore.js";
import { Button } from "../ui/Button.js";
import { Dialog } from "../ui/Dialog.js";
import { operatorButton } from "./OperatorPill.js";

/** The same for a browser, where signing out deletes the only copy of the work. */
export function WebOperatorPill({ collapsed }: { collapsed: boolean }) {
  const goTo = useGoTo();
  const { email, isSignedIn } = useWebSession();
  const [theme, setTheme] = useThemePreference();
  const { wallet } = useCreditsWallet();
  const tasks = useProjects(({ byId }) => Object.keys(byId).length);
  const [isAsking, setAsking] = useState(false);
  const operator = webOperatorIdentity(email, isSignedIn);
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
        onSignOut={
          isSignedIn ? () => (tasks > 0 ? setAsking(true) : signOutOfBrowser()) : undefined
        }
      />
      <Dialog
        open={isAsking}
        onClose={() => setAsking(false)}
        title={`Sign out and remove ${countNoun(tasks, "task")}?`}
        role="alertdialog"
        footer={
          <>
            <Button onClick={() => setAsking(false)}>Cancel</Button>
            <Button kind="primary" onClick={signOutOfBrowser}>
              Sign out
            </Button>
          </>
        }
      >
        <p>They are saved in this browser only.</p>
      </Dialog>
    </>
  );
}
