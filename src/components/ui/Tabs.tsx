import { Tabs as Toolkit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./tabs.css";

interface Props<Value extends string>
  extends Omit<ComponentProps<"div">, "onChange" | "dir" | "defaultValue"> {
  value: Value;
  onChange: (value: Value) => void;
}

/** Stands around both the `TabList` and its `TabPanel`s, however far apart they are. */
export function Tabs<Value extends string>({ onChange, ...rest }: Props<Value>) {
  return <Toolkit.Root {...rest} onValueChange={(value) => onChange(value as Value)} />;
}

/** The line of `Tab`s. Arrow keys move and open. */
export function TabList({ label, className, ...rest }: ComponentProps<"div"> & { label: string }) {
  return <Toolkit.List {...rest} aria-label={label} className={classNames("tabs", className)} />;
}

export function Tab(props: ComponentProps<"button"> & { value: string }) {
  return <Toolkit.Trigger {...props} />;
}

export function TabPanel(props: ComponentProps<"div"> & { value: string }) {
  return <Toolkit.Content {...props} />;
}
