// v-focus: focuses the element when it is mounted.
export default defineNuxtPlugin(({ vueApp }) => {
  vueApp.directive('focus', { mounted: (element: HTMLElement) => element.focus(), getSSRProps: () => ({}) })
})
