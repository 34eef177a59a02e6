/// <reference types="vite/client" />
// Every shared control and widget on one page, for tests and for the eye. "?dark" shows the dark scheme.
import './globals';
import './widgets.css';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import * as images from '#shell/pictures/images';
import * as pictureWorker from '#shell/pictures/pictureWorker';
import WidgetsPage from './WidgetsPage.vue';

Object.assign(window, { images: { ...images, ...pictureWorker } }); // they need a browser, but no page
document.documentElement.classList.toggle('dark', location.search === '?dark');
const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/:page*', component: WidgetsPage }],
});
createApp(WidgetsPage).use(createPinia()).use(router).mount('#app');
