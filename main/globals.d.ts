/** Constants that the build writes into the back end. */
declare const __PACKAGED__: boolean;
declare const __TRIAL__: boolean;
