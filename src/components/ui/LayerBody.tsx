import type { ComponentProps } from "react";

interface Props extends Omit<ComponentProps<"form">, "onSubmit"> {
  onSubmit?: (() => void) | undefined;
}

/** The outer element of a dialog or drawer: a form if `onSubmit` is set. */
export function LayerBody({ onSubmit, ...rest }: Props) {
  if (!onSubmit) return <div {...(rest as ComponentProps<"div">)} />;
  return (
    <form
      {...rest}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        // React passes events on to the component in which the dialog is defined, which may be
        // another form.
        event.stopPropagation();
        onSubmit();
      }}
    />
  );
}
