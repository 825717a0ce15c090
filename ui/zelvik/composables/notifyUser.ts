/** Shows a notification of the system if the user is looking at another window. */
export async function notifyUser(title: string, body: string) {
  if (document.hasFocus() || (await Notification.requestPermission()) !== 'granted') return
  new Notification(title, { body })
}
