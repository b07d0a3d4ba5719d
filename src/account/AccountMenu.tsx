/*
 * Draws the operator's menu from its props alone and keeps no state. A handler decides whether its
 * item appears, and a separator is drawn only when something follows it, so the same menu serves
 * with or without a session. Choices go back through the handlers, and the mark beside a theme
 * moves only when the caller passes a new `theme`.
 */
import {
  ArrowRight,
  BookOpen,
  CircleQuestionMark,
  LogOut,
  Monitor,
  Moon,
  Settings,
  Sun,
  Trash2,
  Users,
} from "lucide-react";
import { DropdownMenu } from "radix-ui";
import type { ReactElement } from "react";
import type { ThemePreference } from "../../common/lib/theme.js";
import type { LucideIcon } from "../components/ui/Icon.js";
import { Menu, MenuHeading, MenuItem } from "../components/ui/Menu.js";
import { Progress } from "../components/ui/Progress.js";
import type { CreditsMeter } from "./credits.js";
import type { OperatorChip } from "./operatorIdentity.js";
import "./accountMenu.css";

interface Props {
  /** The button that opens the menu. */
  trigger: ReactElement;
  operator: OperatorChip;
  /**
   * Null or absent leaves out the whole credits section.
   */
  credits?: CreditsMeter | null;
  /**
   * The preference, not the colours in effect: `system` marks its own item, whichever look it
   * leads to.
   */
  theme: ThemePreference;
  /** Items without a handler are left out. Only the themes stay, disabled. */
  onSetTheme?: (theme: ThemePreference) => void;
  onSignIn?: (() => void) | undefined;
  onSettings?: (() => void) | undefined;
  onDocs?: (() => void) | undefined;
  onHelp?: (() => void) | undefined;
  onCommunity?: (() => void) | undefined;
  onSignOut?: (() => void) | undefined;
  /** Only in a browser, and only without a session. */
  onRemoveWork?: (() => void) | undefined;
}

/**
 * Shown in this order.
 */
const THEMES: readonly [ThemePreference, LucideIcon, title: string][] = [
  ["system", Monitor, "Follow the system theme"],
  ["light", Sun, "Light theme"],
  ["dark", Moon, "Dark theme"],
];

/** Shows who is signed in, and offers what concerns the operator rather than the tasks. */
export function AccountMenu(props: Props) {
  const { trigger, operator, credits, theme, onSetTheme } = props;
  // The nulls of missing handlers are dropped here, so that `links.length` below counts real
  // items. With none left, the separator above them goes too.
  const links = [
    item(BookOpen, "Documentation", props.onDocs),
    item(CircleQuestionMark, "Help & Support", props.onHelp),
    item(Users, "Join Community", props.onCommunity),
  ].filter((link) => link !== null);
  return (
    <Menu trigger={trigger} side="top" align="start">
      <DropdownMenu.Label className="operator">
        <i aria-hidden>{operator.initials}</i>
        <span className="cut">
          {operator.name}
          {operator.email && <small className="cut">{operator.email}</small>}
        </span>
      </DropdownMenu.Label>
      {credits && <Credits {...credits} />}
      {item(ArrowRight, "Sign in", props.onSignIn)}
      <DropdownMenu.Separator />
      <MenuHeading>Theme</MenuHeading>
      {THEMES.map(([choice, icon, title]) => (
        <MenuItem
          key={choice}
          icon={icon}
          checked={choice === theme}
          disabled={!onSetTheme}
          onSelect={() => onSetTheme?.(choice)}
        >
          {title}
        </MenuItem>
      ))}
      {props.onSettings && <DropdownMenu.Separator />}
      {item(Settings, "Settings", props.onSettings)}
      {links.length > 0 && <DropdownMenu.Separator />}
      {links}
      {(props.onSignOut || props.onRemoveWork) && <DropdownMenu.Separator />}
      {item(LogOut, "Sign out", props.onSignOut)}
      {item(Trash2, "Remove this work", props.onRemoveWork)}
    </Menu>
  );
}

/**
 * Gives null without a handler, which React draws as nothing, so calls can stand directly in the
 * markup. The key matters for `links`, which is drawn as an array; labels there must therefore
 * differ.
 */
function item(icon: LucideIcon, label: string, onSelect: (() => void) | undefined) {
  return onSelect ? (
    <MenuItem key={label} icon={icon} onSelect={onSelect}>
      {label}
    </MenuItem>
  ) : null;
}

/**
 * The bar shows the share used, while the text beside it names what is left: 50 used of a cap of
 * 200 gives 0.25. A cap of zero would mean dividing by zero, so the bar is drawn full instead.
 */
function Credits({ cap, used, low, remainingLabel, resetLabel }: CreditsMeter) {
  return (
    <DropdownMenu.Label className={low ? "credits pending" : "credits"}>
      <span>
        Credits <span className="end">{remainingLabel} left</span>
      </span>
      <Progress label="Credits used" done={cap > 0 ? used / cap : 1} />
      <small>{resetLabel}</small>
    </DropdownMenu.Label>
  );
}
