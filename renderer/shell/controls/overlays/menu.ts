import type { Component } from 'vue';

/** One line of a menu; "-" draws a line between groups. */
export type MenuEntry =
  | '-'
  | {
      label: string;
      /** A second line that explains it */
      hint?: string;
      icon?: Component;
      danger?: boolean;
      disabled?: boolean;
      current?: boolean;
      select: () => void;
    };
