// Tests import style sheets for their effect.
declare module '*.css';
