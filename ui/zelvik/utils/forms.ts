/** Key handler that submits the form it is attached to, with validation. */
export const submitForm = (event: KeyboardEvent) => (event.currentTarget as HTMLFormElement).requestSubmit()
