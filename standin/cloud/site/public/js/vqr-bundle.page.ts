import '../../../front-end/chat';
