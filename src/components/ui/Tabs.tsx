import { Tabs as Toolkit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./tabs.css";

interface Props<Value extends string>
  extends Omit<ComponentProps<"div">, "onChange" | "dir" | "defaultValue"> {
  value: Value;
  onChange: (value: Value) => void;
}

/** Must contain both the `TabList` and its `TabPanel`s. */
export function Tabs<Value extends string>({ onChange, ...rest }: Props<Value>) {
  return <Toolkit.Root {...rest} onValueChange={(value) => onChange(value as Value)} />;
}

/** The line of `Tab`s. The arrow keys select another tab. */
export function TabList({ label, className, ...rest }: ComponentProps<"div"> & { label: string }) {
  return <Toolkit.List {...rest} aria-label={label} className={classNames("tabs", className)} />;
}

export function Tab(props: ComponentProps<"button"> & { value: string }) {
  return (
    <Toolkit.Trigger
      {...props}
      // A dialog or another window has closed, and the focus comes back. That selects nothing.
      onFocus={(event) => event.relatedTarget || event.preventDefault()}
    />
  );
}

export function TabPanel(props: ComponentProps<"div"> & { value: string }) {
  return <Toolkit.Content {...props} />;
}
