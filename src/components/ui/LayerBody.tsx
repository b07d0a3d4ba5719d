import type { ComponentProps } from "react";

interface Props extends Omit<ComponentProps<"div">, "onSubmit"> {
  onSubmit?: (() => void) | undefined;
}

/**
 * The outer element of a dialog or drawer. If `onSubmit` is set, its content is a form: the form
 * can't be the dialog itself, or screen readers wouldn't announce it as one.
 */
export function LayerBody({ onSubmit, children, ...rest }: Props) {
  if (!onSubmit) return <div {...rest}>{children}</div>;
  return (
    <div {...rest}>
      <form
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          // React passes events on to the component in which the dialog is defined, which may be
          // another form.
          event.stopPropagation();
          onSubmit();
        }}
      >
        {children}
      </form>
    </div>
  );
}
