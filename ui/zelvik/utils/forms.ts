/** Sends the form in which a key was pressed, as its own button would. */
export const sendForm = (event: KeyboardEvent) => (event.currentTarget as HTMLFormElement).requestSubmit()
