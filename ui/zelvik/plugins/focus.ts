// v-focus: a field that someone has just asked for takes the keyboard.
export default defineNuxtPlugin(({ vueApp }) => {
  vueApp.directive('focus', { mounted: (element: HTMLElement) => element.focus(), getSSRProps: () => ({}) })
})
