/// <reference types="vite/client" />
// Every shared control and widget on one page, for tests and for the eye. "?dark" shows the dark scheme.
import './widgets.css';
import { createApp } from 'vue';
import * as images from '../../renderer/shell/images';
import WidgetsPage from './WidgetsPage.vue';

Object.assign(window, { images }); // they need a browser, but no page
document.documentElement.classList.toggle('dark', location.search === '?dark');
createApp(WidgetsPage).mount('#app');
